/** The composer as a command line: its menu, the page's own quick actions, and the panel with their outcome. */
import { computed, proxyRefs } from 'vue'
import { useI18n } from 'vue-i18n'
import { useChatStore } from '@/store/chat-list'
import type { CommandResultItem } from '@/store/chat/types'
import { composerLocalQuickActionID } from '@/utils/runtime-commands'
import { resolveCommandResultSelection } from '../../components/composer/commands/slash-command-result'
import type { PaneGoal } from '../agent/usePaneGoal'
import { useCommandPanel } from './useCommandPanel'
import { useRequestedSkills } from './useRequestedSkills'
import { type RuntimeCommandsDeps, useRuntimeCommands } from './useRuntimeCommands'
import { type SlashQuickAction, useSlashMenu } from './useSlashMenu'

export interface ComposerCommandsDeps extends RuntimeCommandsDeps {
  goal: PaneGoal
  modelLabel: () => string
  openModelMenu: () => void
  /** Does with the composer's text what Enter does. */
  submit: () => Promise<void>
}

export type ComposerCommands = ReturnType<typeof useComposerCommands>

/**
 * Order matters here: `skills` needs the panel's clear function, and `menu` needs `skills`.
 */
export function useComposerCommands(deps: ComposerCommandsDeps) {
  const { pane, composer, agent, runtime, goal, modelLabel, runCompaction } = deps
  const { t } = useI18n()
  const chat = useChatStore()

  const panel = useCommandPanel({ pane, composer, runtime })
  const skills = useRequestedSkills({
    pane,
    composer,
    agent,
    clearCommandEvent: panel.clearCurrentCommandEvent,
  })
  const menu = useSlashMenu({ pane, composer, agent, runtime, goal, skills, modelLabel })
  const runtimeCommands = useRuntimeCommands({ pane, composer, agent, runtime, runCompaction })

  function localQuickActionIDForSlash(text: string): string {
    // Matches the whole word in any case: '/permission' and '/Permission ask' do, '/permissions'
    // doesn't. With a session, the text goes through the general lookup below.
    if (agent.activeIsPendingExternalAgent && /^\/permission(\s|$)/i.test(text.trim())) return 'permission'
    const isExternalAgent = agent.activeUsesExternalAgentComposer
    return composerLocalQuickActionID(
      text,
      isExternalAgent,
      runtime.planModeSupported,
      goal.goalCommandAvailable,
    )
  }

  /** Runs one of the page's own quick actions; false if the server has to run it. */
  function runLocalQuickAction(id: string, text = ''): boolean {
    // A branch is taken only if the action is available here; otherwise the command is left to the
    // server. 'permission', for instance, is local only for a draft.
    if (id === 'goal' && goal.goalCommandAvailable) goal.toggleGoalDraft()
    else if (id === 'plan' && runtime.planModeSupported) void runtime.togglePlanMode()
    else if (id === 'model') deps.openModelMenu()
    else if (id === 'permission' && agent.activeIsPendingExternalAgent)
      void runtimeCommands.runPendingPermission(text)
    else return false
    // True means that the action was started, not that it succeeded: the asynchronous ones aren't
    // awaited.
    return true
  }

  /** Runs a command without the composer, whose text stays as it is. */
  async function sendBesideText(command: string) {
    // Kept from before the await, so a failure is shown only if the pane still has the same
    // target.
    const { target } = pane
    const result = await chat.sendMessage(command, undefined, {
      target,
      composerScope: composer.scope,
      restoreDraftOnFailure: false,
    })
    if (result.error && target === pane.target) composer.showSendFailure(result, result.error)
  }

  // Runs a picked action locally, or sends its label as a command. Files and skills can't go along
  // with one, so it stops before changing anything; if both are there, the message is about the
  // files.
  async function selectSlashQuickAction({ id, label }: Pick<SlashQuickAction, 'id' | 'label'>) {
    const hasFiles = composer.attachments.pendingFiles.length > 0
    if (hasFiles || composer.skills.length > 0) {
      composer.errorMessage = t(
        hasFiles ? 'chat.slash.attachmentsUnsupported' : 'errors.slash.skill_syntax_invalid',
      )
      return
    }
    // A row of the panel can be picked while a message is being written.
    const holdsMessage = /^\s*[^\s/]/.test(composer.text)
    // 'hello' holds a message and is kept. An empty field, or one with ' /go', doesn't: that text
    // only served to find the command and may be replaced.
    if (runLocalQuickAction(id, label)) {
      if (!holdsMessage) composer.text = ''
      // Opening the model menu is the exception, as focusing the text field would take the focus
      // away from it.
      if (id !== 'model') await composer.focus()
      return
    }
    // `submit` reads the composer, so the label has to be in it first. With a message being
    // written, the command goes out beside it instead.
    if (!holdsMessage) composer.text = label
    await composer.focus()
    await (holdsMessage ? sendBesideText(label) : deps.submit())
  }

  // An item that resolves to nothing can't be picked and is ignored. The others become a skill for
  // the next message, a quick action or a mode change.
  async function selectCommandResultItem(item: CommandResultItem) {
    const picked = resolveCommandResultSelection(item, panel.actionId)
    if (!picked) return
    if (picked.kind === 'skill') {
      return skills.addRequestedSkill({
        name: picked.id,
        display_name: picked.title,
        description: picked.description,
      })
    }
    // Cleared before the action runs, since clearing afterwards could remove the new outcome. The
    // skill branch returns earlier because `addRequestedSkill` clears the event itself.
    panel.clearCurrentCommandEvent()
    if (picked.kind === 'quick_action') await selectSlashQuickAction({ id: picked.id, label: picked.text })
    else await runtime.onRuntimeModeSelected(picked.modeId)
  }

  return proxyRefs({
    menu,
    panel,
    skills,
    localCommand: computed(() => localQuickActionIDForSlash(composer.text)),
    selectSlashQuickAction,
    selectCommandResultItem,
    executeRuntimeComposerCommand: runtimeCommands.executeRuntimeComposerCommand,
    // Empties the composer only if the action was handled here; otherwise the text stays.
    executeLocalComposerCommand({ id, text }: { id: string; text: string }) {
      if (runLocalQuickAction(id, text)) composer.text = ''
    },
  })
}
