/** The menu that opens when the composer's text begins with a slash: when it shows, and what it lists. */
import { CircleQuestionMark, Lightbulb, List, Package, ShieldCheck, SquarePen, Target } from '@lucide/vue'
import type { RuntimeCommand } from '@tavro/sdk'
import { type Component, computed, proxyRefs, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { insertText } from '@/lib/insert-text'
import { runtimeCommandComposerText, visibleRuntimeCommands } from '@/utils/runtime-commands'
import { parseSessionQueueCommand } from '../../components/composer/composer-action'
import type { PaneAgent } from '../agent/usePaneAgent'
import type { PaneGoal } from '../agent/usePaneGoal'
import type { PaneRuntime } from '../agent/usePaneRuntime'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import type { RequestedSkills } from './useRequestedSkills'

/**
 * An action built into the menu, as opposed to a command that the agent's runtime offers.
 */
export interface SlashQuickAction {
  id: string
  /** The slash text of the action. */
  label: string
  /** Shown in place of the label. */
  title?: string
  description: string
  icon: Component
  disabled?: boolean
}

export interface SlashMenuDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
  runtime: PaneRuntime
  goal: PaneGoal
  skills: RequestedSkills
  /**
   * A function and not a string, so the label is read anew whenever the actions are computed.
   */
  modelLabel: () => string
}

/**
 * Everything here derives from the composer's text and the state of the pane. The query filters
 * three lists: quick actions, runtime commands and skills. The only state of its own is the
 * suppressed prefix, which keeps the menu closed after a pick.
 */
export function useSlashMenu({ pane, composer, agent, runtime, goal, skills, modelLabel }: SlashMenuDeps) {
  const { t } = useI18n()
  const slashText = computed(() => composer.text.trimStart())
  // "  /Skill List " gives "skill list". A lone slash gives an empty query, which every entry
  // matches, so the whole menu is listed.
  const slashQuery = computed(() =>
    slashText.value.startsWith('/') ? slashText.value.slice(1).trim().toLowerCase() : '',
  )
  const slashMatches = (name: string, description = '') =>
    `${name} ${description}`.toLowerCase().includes(slashQuery.value)

  /** The picked command. The menu stays closed while the command's input is typed. */
  const slashPanelSuppressedPrefix = ref('')
  // With "/goal" picked, "/goal" and "/goal ship it" keep the menu closed, while "/goa" or
  // "/goals" is a different command and lets it open again.
  watch(
    () => composer.text,
    (text) => {
      const prefix = slashPanelSuppressedPrefix.value
      if (text !== prefix && !text.startsWith(`${prefix} `)) slashPanelSuppressedPrefix.value = ''
    },
  )
  // Another bot or session may come with the same text, which the watch above wouldn't notice.
  watch([() => pane.botId, () => pane.sessionId], () => (slashPanelSuppressedPrefix.value = ''))

  // The menu needs a single line that starts with a slash. It also stays closed once a queue
  // command has text of its own, and while the pane is inactive, read-only, without a bot or still
  // loading messages.
  const slashPanelOpen = computed(
    () =>
      slashText.value.startsWith('/') &&
      !composer.text.includes('\n') &&
      !slashPanelSuppressedPrefix.value &&
      !parseSessionQueueCommand(composer.text, runtime.composerRuntimeCommands)?.text &&
      pane.isActive &&
      pane.botId !== '' &&
      !pane.readOnly &&
      !pane.loadingMessages,
  )

  // An ACP agent tells its modes and commands only once it runs.
  watch([slashPanelOpen, () => agent.acpOperationScope], async ([isOpen]) => {
    // Runs on opening and also when the agent's scope changes under an open menu. A preparation
    // already under way is left to finish, and a failure becomes the composer's error instead of
    // an unhandled rejection.
    if (!isOpen || agent.acp.isPreparing) return
    await agent.acp
      .ensure()
      .catch((failure: unknown) => composer.setError(failure, t('chat.agentSwitchFailed')))
  })

  const slashQuickActions = computed(() => {
    // An empty string means that nothing blocks the goal; otherwise the reason takes the place of
    // the description and the action is disabled.
    const blocked = goal.goalExecutionBlockedReason
    // The order here is the order in the menu. An action that isn't available leaves false in its
    // place, which is filtered out below.
    const actions: (SlashQuickAction | false)[] = [
      { id: 'help', label: '/help', description: t('chat.slash.helpDescription'), icon: CircleQuestionMark },
      skills.skillSlashEnabled && {
        id: 'skill.list',
        label: '/skill list',
        description: t('chat.slash.skillListDescription'),
        icon: List,
      },
      { id: 'new', label: '/new', description: t('chat.slash.newDescription'), icon: SquarePen },
      runtime.runtimeModes.length > 0 && {
        id: 'permission',
        label: '/permission',
        description: runtime.runtimeModeLabel,
        icon: ShieldCheck,
      },
      goal.goalCommandAvailable && {
        id: 'goal',
        label: '/goal',
        title: t('chat.goal.label'),
        description: blocked || t('chat.goal.description'),
        icon: Target,
        disabled: blocked !== '',
      },
      runtime.planModeSupported && {
        id: 'plan',
        label: '/plan',
        title: t('chat.planMode.commandLabel'),
        description: t(runtime.planModeEnabled ? 'chat.planMode.disable' : 'chat.planMode.enable'),
        icon: Lightbulb,
      },
      !agent.activeUsesExternalAgentComposer && {
        id: 'model',
        label: '/model',
        description: t('chat.slash.modelDescription', { model: modelLabel() }),
        icon: Package,
      },
    ]
    // The query is compared with the label and the translated description but not with the title,
    // so a word that stands only in the title finds nothing.
    return actions
      .filter((action) => action !== false)
      .filter(({ label, description }) => slashMatches(label, description))
  })

  // Splits the runtime's matching commands into plain ones and skills. A group left without
  // commands is dropped, so its heading doesn't show either.
  const runtimeCommandGroups = computed(() => {
    // The quick actions already offer the goal.
    const commands = visibleRuntimeCommands(runtime.composerRuntimeCommands, slashQuery.value).filter(
      ({ name }) => name !== 'goal' || !goal.goalCommandAvailable,
    )
    return [
      {
        id: 'commands',
        heading: t('chat.slash.agentCommands'),
        commands: commands.filter(({ skill }) => !skill),
      },
      { id: 'skills', heading: t('chat.slash.skills'), commands: commands.filter(({ skill }) => skill) },
    ].filter((group) => group.commands.length > 0)
  })

  const visibleSkills = computed(() =>
    skills.safeSkills.filter(({ name, description }) => slashMatches(name, description)),
  )

  // The refs are unwrapped, so users of the menu read its fields without ".value" and still follow
  // changes.
  return proxyRefs({
    slashPanelOpen,
    slashQuery,
    slashQuickActions,
    runtimeCommandGroups,
    visibleSkills,
    hasResults: computed(
      () =>
        slashQuickActions.value.length + runtimeCommandGroups.value.length + visibleSkills.value.length > 0,
    ),

    /** Writes the command into the composer; sending it is left to the user. */
    async selectRuntimeCommand(command: RuntimeCommand) {
      const text = runtimeCommandComposerText(command)
      const { field } = composer
      if (!text || !field) return
      // The trailing space must go, because the watch on the text adds one itself. With "/goal "
      // kept as the prefix, typing "/goal x" would no longer match and the menu would open over
      // the input.
      slashPanelSuppressedPrefix.value = text.trimEnd()
      // Selecting the whole field makes the inserted text replace the typed query instead of
      // joining it.
      field.select()
      insertText(field, text)
      await composer.focus()
    },
  })
}
