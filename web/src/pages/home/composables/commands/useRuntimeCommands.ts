/** Carries out the commands of an external agent that are no message, and reports them in the command panel. */
import type { RuntimeCommand } from '@tavro/sdk'
import { useI18n } from 'vue-i18n'
import { apiErrorCorrelation, parseTavroError } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { useChatStore } from '@/store/chat-list'
import type { CommandEvent, CommandResult, CommandResultItem } from '@/store/chat/types'
import type { PaneAgent } from '../agent/usePaneAgent'
import type { PaneRuntime } from '../agent/usePaneRuntime'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import { currentPaneCommandScope } from './command-scope'

/**
 * The parts of one pane that a command reads and changes, all passed in by the caller.
 */
export interface RuntimeCommandsDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
  runtime: PaneRuntime
  /** Marks the session as compacting while the work runs, and reports how it ended. */
  runCompaction: (work: () => Promise<unknown>) => Promise<unknown>
}

/**
 * Two entry points share one reporter. Commands that the server can execute go through
 * executeRuntimeComposerCommand, while a draft's permission command is answered from the runtime's
 * own snapshot by runPendingPermission.
 */
export function useRuntimeCommands({ pane, composer, agent, runtime, runCompaction }: RuntimeCommandsDeps) {
  const { t } = useI18n()
  const chat = useChatStore()

  /** Shows a command as running until the work has its result; without a result the panel closes. */
  async function report(
    { name, running_text }: RuntimeCommand,
    failureKey: string,
    work: () => Promise<Partial<CommandResult> | undefined>,
  ) {
    // The result is spread last, so its own kind or title replaces the defaults, as the permission
    // command does with its kind.
    const eventOf = (result: Partial<CommandResult>, terminal: boolean): CommandEvent => ({
      type: 'command_result',
      action_id: name,
      terminal,
      result: { kind: 'runtime_command', title: `/${name}`, ...result },
    })
    // The scope is read before the work starts, so the event belongs to the pane and composer as
    // they were when the command was given.
    const complete = chat.beginCommandEvent(
      eventOf({ text: running_text, text_key: 'common.loading' }, false),
      currentPaneCommandScope(pane, composer),
    )
    try {
      const result = await work()
      // An undefined result is passed on as it is instead of being wrapped, because a wrapped one
      // would show an empty card.
      complete(result && eventOf(result, true))
    } catch (failure) {
      // The failure ends here as an error event and isn't thrown again, so callers that await
      // report don't see it.
      const { requestId, traceId } = apiErrorCorrelation(failure)
      complete({
        type: 'command_error',
        terminal: true,
        code: parseTavroError(failure)?.code ?? 'runtime_control.failed',
        message: resolveApiErrorMessage(failure, t(failureKey)),
        request_id: requestId,
        trace_id: traceId,
      })
    }
  }

  // Takes the command out of the composer first, then either runs it as an operation without a
  // panel or reports its answer in one.
  async function executeRuntimeComposerCommand(command: RuntimeCommand) {
    composer.text = ''
    composer.clearError()
    if (command.kind === 'operation') {
      // An operation shows no card of its own, so one left by an earlier command is cleared before
      // the work begins.
      chat.clearCommandEvent(currentPaneCommandScope(pane, composer))
      await runCompaction(() => runtime.server.execute(command.name))
      return
    }
    await report(command, 'errors.runtime_control.failed', async () => {
      const answer = await runtime.server.execute(command.name)
      // An answer of {} has nothing to show, so the command's completed text stands in for it; an
      // answer with even one key is shown as it came, apart from its items.
      if (Object.keys(answer).length === 0)
        return { text: command.completed_text, text_key: 'common.toast.success' }
      // The panel lists only rows that can be picked, which a runtime's own rows can't.
      return { ...answer, items: undefined }
    })
  }

  // Modes without an id are dropped, as a row needs one to be picked. The title is the name if
  // there is one, stays empty if a translation key can supply it, and falls back to the id.
  const modeRows = (): CommandResultItem[] =>
    (runtime.rawRuntimeControlSnapshot?.modes?.available_modes ?? [])
      .filter(({ id }) => id)
      .map(({ id, name, description, i18n_key }) => ({
        id,
        i18n_key,
        title: name || (i18n_key ? '' : id),
        description,
        kind: id === runtime.currentRuntimeModeId ? 'runtime_mode_current' : 'runtime_mode',
      }))

  /** "/permission" in a draft, for which the server has no session to ask. */
  async function runPendingPermission(text: string) {
    if (runtime.runtimeModeDisabled) return
    // "/permission plan" leaves "plan", and "/permission" alone leaves an empty string, which asks
    // for the list of modes instead of a switch.
    const modeId = text.trim().replace(/^\/permission\s*/i, '')
    if (runtime.isModeUnavailable(modeId)) {
      composer.errorMessage = t('chat.runtimeModeModelUnavailable')
      return
    }
    // Kept to compare after the wait, during which the user may have moved to another scope.
    const scope = runtime.runtimeModeScope
    await report({ name: 'permission' }, 'chat.modeSwitchFailed', async () => {
      // Without a mode to set, the agent still has to be running before it can tell its modes.
      if (modeId) await runtime.setRuntimeMode(modeId)
      else await agent.acp.ensure()
      const items = modeRows()
      // Rows are built only after the wait, from the current snapshot. If the scope has changed
      // meanwhile, they would describe the wrong agent or session, so the panel closes.
      if (scope !== runtime.runtimeModeScope || items.length === 0) return undefined
      return { kind: modeId ? 'permission_mode_changed' : 'permission_modes', items }
    })
  }

  return { executeRuntimeComposerCommand, runPendingPermission }
}
