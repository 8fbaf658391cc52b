/** The outcome of the pane's latest command, as the panel above the composer shows it. */
import { computed, proxyRefs, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useCatalogLookup } from '@/composables/useCatalogLookup'
import { useChatStore } from '@/store/chat-list'
import { resolveCommandErrorMessage } from '@/store/chat/messages'
import type { CommandEvent, CommandResult } from '@/store/chat/types'
import { trimmedText } from '@/utils/records'
import { localizeRuntimeCommandResult } from '@/utils/runtime-presentation'
import {
  type CommandPanel,
  commandResultPresentation,
  isCommandResultItemVisible,
} from '../../components/composer/commands/slash-command-result'
import type { PaneRuntime } from '../agent/usePaneRuntime'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import { currentPaneCommandScope } from './command-scope'

/**
 * The event is looked up in the store by the pane's scope, so a change of chat also changes the
 * panel. `present` and `panelOf` run inside a computed, so the texts follow the language and the
 * runtime's labels.
 */
export function useCommandPanel({
  pane,
  composer,
  runtime,
}: {
  pane: ChatPane
  composer: Composer
  runtime: PaneRuntime
}) {
  const { t, locale } = useI18n()
  const lookup = useCatalogLookup()
  const chat = useChatStore()

  const event = computed(() => chat.commandEventForScope(currentPaneCommandScope(pane, composer)))
  // Empty without an event. It takes part both in localizing the result and in deciding which of
  // its items are shown.
  const actionId = computed(() => trimmedText(event.value?.action_id))

  // Refreshed at once, or the mode button would show the former mode until the next poll.
  watch(event, async (shown) => {
    // Other results and errors leave the controls alone. The watcher isn't immediate, so an event
    // that is already there at setup causes no refresh.
    if (shown?.type === 'command_result' && shown.result?.kind === 'permission_mode_changed')
      await runtime.server.refresh()
  })

  const present = (result: CommandResult) =>
    commandResultPresentation(localizeRuntimeCommandResult(result, lookup, locale.value, actionId.value), {
      modesTitle: runtime.runtimeModeLabel,
      modesText: t('chat.slash.permissionModesText'),
      changedTitle: t('chat.slash.permissionModeChangedTitle'),
      changedText: t(
        runtime.appliesModeOnNextTurn ? 'chat.runtimeModeNextTurn' : 'chat.slash.permissionModeChangedText',
      ),
      currentMode: t('chat.slash.permissionCurrentMode'),
    })

  // An error has no rows to pick and returns early. A result may lack its body, and an empty title
  // gets the general one, so the panel is never without a heading.
  function panelOf(shown: CommandEvent): CommandPanel {
    if (shown.type === 'command_error') {
      const text = resolveCommandErrorMessage(shown, (key) => lookup(key, ''))
      return { isError: true, errorDetails: shown, title: t('chat.slash.commandError'), text, items: [] }
    }
    const result = shown.result && present(shown.result)
    return {
      isError: false,
      errorDetails: shown,
      title: result?.title || t('chat.slash.commandResult'),
      text: result?.text ?? '',
      items: (result?.items ?? []).filter((item) => isCommandResultItemVisible(item, actionId.value)),
      data: result?.data,
    }
  }

  // Without an event the panel value is falsy, which means there is nothing to show.
  return proxyRefs({
    actionId,
    composerCommandPanel: computed(() => event.value && panelOf(event.value)),
    // Scope is worked out at the call, so this clears the chat shown at that moment and not the
    // one from setup.
    clearCurrentCommandEvent: () => chat.clearCommandEvent(currentPaneCommandScope(pane, composer)),
  })
}
