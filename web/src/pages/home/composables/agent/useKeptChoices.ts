/** Restores the agent and place that were chosen for an unsent text, and says when they are gone. */
import { computed, onWatcherCleanup, proxyRefs, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useChatStore } from '@/store/chat-list'
import { normalizeRequestedSkills } from '@/store/chat-list.normalize'
import { windowId } from '@/utils/window-identity'
import { workspaceTargetFromSessionMetadata } from '@/utils/workspace-target'
import { type ComposerChoices, keepChoices, readChoices, takeOverChoices } from '../composer/kept-choices'
import type { ChatPlace } from '../composer/place/useChatPlace'
import type { Composer } from '../composer/useComposer'
import { readKeptFiles, storeFiles } from '../composer/kept-files'
import type { ChatPane } from '../useChatPane'
import type { PaneAgent } from './usePaneAgent'

export interface KeptChoicesDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
  place: ChatPlace
}

export function useKeptChoices({ pane, composer, agent, place }: KeptChoicesDeps) {
  const { t } = useI18n()
  const chat = useChatStore()
  const sessionId = () => pane.target.sessionId ?? ''
  const isOfCurrentBot = () => pane.botId !== '' && pane.botId === chat.currentBotId
  const isFocused = () => pane.isActive && isOfCurrentBot()

  /** The stored choices: undefined while they are being read, null once they are restored. */
  const left = shallowRef<ComposerChoices | null>()
  /** Who answers, as it was when the chat was last in front: of the others it isn't known. */
  let chosenAgent: ComposerChoices['agent']
  watch(
    [() => composer.scope, () => composer.adoptedDraft],
    async ([scope, draft], [, draftBefore]) => {
      let isSame = true
      onWatcherCleanup(() => (isSame = false))
      if (draft && draft !== draftBefore) takeOverChoices(scope, draft)
      left.value = undefined
      const choices = await readChoices(scope, sessionId())
      if (!isSame) return
      chosenAgent = choices?.agent
      left.value = choices ?? null
    },
    { immediate: true },
  )

  function restoreAgent(input: ComposerChoices['agent']) {
    const { target } = pane
    if (input === undefined || pane.firstSend) return
    if (!isFocused()) {
      const draft = { ...target, expectedSessionId: null, explicitSelection: true, activate: false } as const
      if (input) chat.applyDraftViewRequest({ ...draft, input }, false)
    } else if (input) chat.stageExternalAgentSession(input, {}, target)
    else chat.resetToEmptyComposer({ explicitSelection: true }, target)
  }

  function restore(choices: ComposerChoices) {
    if (choices.sessionId === sessionId()) {
      if (!choices.sessionId) restoreAgent(choices.agent)
      const { model, computer, skills = [] } = choices
      if (model) {
        const { pairModelId, pairEffort, pairSource } = chat.chatView(pane.target)
        pairModelId.value = model.id
        pairEffort.value = model.effort
        pairSource.value = 'user'
      }
      if (computer) chat.setWorkspaceTargetSelection(pane.target, computer.target_id, computer, 'user')
      composer.skills = normalizeRequestedSkills([...composer.skills, ...skills])
    }
  }

  async function restoreFiles({ files: names = [], filesKey: key = '' }: ComposerChoices) {
    const { attachments, scope } = composer
    // They are there already, unless the page was loaded anew.
    const here = new Set(attachments.pendingFiles.map(({ name }) => name))
    if (names.every((name) => here.has(name))) return
    const files = await readKeptFiles(key)
    if (scope !== composer.scope) return
    if (files.length > 0) attachments.addFiles(files)
    else composer.errorMessage = t('chat.filesLost', { files: names.join(', ') })
    if (key !== filesKey()) void storeFiles(key, [])
  }

  // Until the chats have loaded, the start of the page may still empty the new chat.
  const isReady = computed(() => !!left.value && !chat.loadingChats && pane.botId === chat.currentBotId)
  watch(
    isReady,
    async () => {
      const choices = left.value
      if (!isReady.value || !choices) return
      restore(choices)
      await restoreFiles(choices)
      if (left.value === choices) left.value = null
    },
    { immediate: true },
  )

  const model = computed(() => {
    const { pairModelId, pairEffort, pairSource } = chat.chatView(pane.target)
    const isChosen = pairSource.value === 'user' && !agent.activeUsesExternalAgentComposer
    return !sessionId() && isChosen ? { id: pairModelId.value, effort: pairEffort.value } : undefined
  })
  const computer = computed(() => {
    const { source, targetId, snapshot } = chat.workspaceTargetSelectionFor(pane.target)
    const recorded = workspaceTargetFromSessionMetadata(chat.chatTargetFor(pane.target).metadata)
    return source === 'user' && targetId !== recorded?.target_id
      ? (snapshot ?? { target_id: targetId })
      : undefined
  })
  const files = computed(() => composer.attachments.pendingFiles)
  const filesKey = () => `${windowId()}:${composer.scope}`
  watch(
    () => (left.value === null ? files.value : undefined),
    (now, before = []) => {
      const isSame = now?.length === before.length && now.every((file, index) => file === before[index])
      if (now && !isSame) void storeFiles(filesKey(), now)
    },
  )
  const isDecided = () => !sessionId() && chat.hasExplicitSessionSelection
  function currentAgent() {
    if (isFocused()) chosenAgent = isDecided() ? (agent.stagedInput ?? null) : undefined
    return sessionId() ? undefined : chosenAgent
  }
  watch(
    () =>
      left.value === null && isOfCurrentBot()
        ? {
            sessionId: sessionId(),
            agent: currentAgent(),
            model: model.value,
            computer: computer.value,
            skills: composer.skills,
            files: files.value.map(({ name }) => name),
            filesKey: files.value.length > 0 ? filesKey() : undefined,
          }
        : undefined,
    (choices) => choices && keepChoices(composer.scope, choices),
  )

  return proxyRefs({
    isRestoring: computed(() => !!left.value),
    /** Why the restored agent or computer can't take the message. */
    goneReason: computed(() => {
      const id = agent.activeIsPendingExternalAgent ? agent.activeBotAgentID : ''
      const isAgentGone =
        id !== '' && agent.botAgentsLoaded && !agent.enabledBotAgents.some((each) => each.id === id)
      if (isAgentGone) return t('errors.bot_agent.unavailable')
      const { isMissing, loadFailed } = place.computer
      return computer.value && isMissing && !loadFailed ? t('errors.workspace_target.revoked') : ''
    }),
  })
}
