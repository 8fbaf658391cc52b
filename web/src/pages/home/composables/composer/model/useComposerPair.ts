/**
 * The model and effort that a chat view's next message asks for. They live on the view, so that its panes share them.
 *
 * A new chat shows the choice made in it, else the one kept on this device, else the server's suggestion, else the
 * bot's default. A session shows what the server has stored for it, else the default. A default is only shown: the
 * message leaves it to the server.
 */
import type { BotSettings, SessionSummary } from '@tavro/sdk'
import { computed, watch } from 'vue'
import type { AgentModelCatalog, RuntimeKind } from '@/composables/useAgentModelCatalog'
import {
  fetchModelPreferenceSeed,
  fetchSession,
  updateSessionModelPreference,
} from '@/composables/api/useChat.chat-api'
import { isApiErrorCode } from '@/lib/api-error'
import type { ChoiceSource, ExternalAgentInput } from '@/store/chat/types'
import type { ChatView } from '@/store/chat/views/chat-view'
import { readComposerPairDraft, writeComposerPairDraft } from './composer-pair-draft'

export type ComposerPair = ReturnType<typeof useComposerPair>
export type PairView = Pick<
  ChatView,
  'botId' | 'sessionId' | 'chosenAgent' | 'pairModelId' | 'pairEffort' | 'pairSource' | 'pairSync'
>

const SERVER = { fetchSession, fetchModelPreferenceSeed, updateSessionModelPreference }

export interface ComposerPairDeps {
  view: () => PairView
  isVisible: () => boolean
  session: () => SessionSummary | null | undefined
  botSettings: () => BotSettings | undefined
  /** The team's id of the platform's default model, for a bot that names none. */
  platformModelId: () => string
  pinnedSubagentModelId: () => string
  runtimeKind: () => RuntimeKind
  /** Changes with the agent and its folder, which have models of their own. */
  runtimeIdentity: () => string
  directCatalog: () => AgentModelCatalog
  /** The agent that is to answer a new chat. The model of a direct agent is stored with it. */
  draftAgent: () => ExternalAgentInput | undefined
  /** A direct agent's new chat is becoming its session, and keeps its pair. */
  isPromotionPending: () => boolean
  onConflict: (failure: unknown) => void
  server?: Partial<typeof SERVER>
}

const isChosen = (source: ChoiceSource) => source === 'user' || source === 'session'

/** The model and effort that a message carries. Empty texts leave the choice to the server. */
export const carriedPairForSource = (source: ChoiceSource, modelId: string, effort: string) =>
  isChosen(source)
    ? { modelId: modelId.trim(), reasoningEffort: effort.trim() }
    : { modelId: '', reasoningEffort: '' }

export function useComposerPair(deps: ComposerPairDeps) {
  const { runtimeKind, botSettings, directCatalog } = deps
  const server = { ...SERVER, ...deps.server }
  const isNative = () => runtimeKind() === 'native'
  const isShown = (view: PairView) => deps.view() === view && deps.isVisible()
  const nativeDefault = () =>
    deps.pinnedSubagentModelId() || botSettings()?.chat_model_id || deps.platformModelId()
  const directDefault = () => directCatalog().configuredModelId || directCatalog().defaultModelId
  const defaultEffort = () => botSettings()?.reasoning_effort || 'medium'
  const storedModelOf = (session: SessionSummary) =>
    runtimeKind() === 'direct' ? session.preferred_external_model_id : session.preferred_chat_model_id

  function setPair(modelId: string, effort: string, source: ChoiceSource, view = deps.view()) {
    view.pairModelId.value = modelId
    view.pairEffort.value = effort
    view.pairSource.value = source
  }

  const carried = computed(() => {
    const { pairModelId, pairEffort, pairSource, pairSync } = deps.view()
    // The server knows no default for such a bot, so the message has to name the model.
    const isPlatformDefault =
      isNative() &&
      !deps.pinnedSubagentModelId() &&
      !botSettings()?.chat_model_id &&
      pairModelId.value !== '' &&
      pairModelId.value === deps.platformModelId()
    const source = pairSync.refreshing.value || isPlatformDefault ? 'session' : pairSource.value
    return carriedPairForSource(source, pairModelId.value, pairEffort.value)
  })

  function initFromBotSettings() {
    const { pairModelId, pairEffort, pairSource } = deps.view()
    if (!isNative() || !botSettings() || isChosen(pairSource.value)) return
    if (pairSource.value === 'default') return setPair(nativeDefault(), defaultEffort(), 'default')
    const modelId = pairModelId.value || nativeDefault()
    setPair(modelId, pairEffort.value || defaultEffort(), modelId ? 'default' : 'unset')
  }

  async function seedWelcome(view: PairView) {
    if (view.pairSource.value === 'user') return
    const draft = readComposerPairDraft(view.botId)
    if (draft) return setPair(draft.model_id, draft.reasoning_effort || defaultEffort(), 'user')
    const identity = deps.runtimeIdentity()
    await view.pairSync.refresh(
      () => server.fetchModelPreferenceSeed(view.botId),
      (seed) => {
        const isWanted =
          deps.view() === view && deps.runtimeIdentity() === identity && view.pairSource.value !== 'user'
        if (seed?.model_id && isWanted)
          setPair(seed.model_id, seed.reasoning_effort || defaultEffort(), 'session')
      },
    )
  }

  function applySessionPair(session: SessionSummary) {
    const stored = storedModelOf(session)
    if (stored) setPair(stored, session.preferred_reasoning_effort ?? '', 'session')
    else if (isNative()) setPair(nativeDefault(), defaultEffort(), 'default')
    else setPair(directDefault(), directCatalog().configuredReasoningEffort, 'default')
  }

  const readSession = (view: PairView, sessionId: string) =>
    view.pairSync.refresh(
      () => server.fetchSession(view.botId, sessionId),
      (session) => {
        if (isShown(view) && runtimeKind() !== 'acp') applySessionPair(session)
      },
    )

  async function reload(view: PairView) {
    if (!view.botId || runtimeKind() === 'acp') return
    if (!view.sessionId) {
      initFromBotSettings()
      if (isNative()) return seedWelcome(view)
      const { modelId, reasoningEffort = '' } = deps.draftAgent() ?? {}
      if (modelId) setPair(modelId, reasoningEffort, 'user')
      return
    }
    const known = deps.session()
    if (view.pairSource.value === 'unset' && known && known.id === view.sessionId) applySessionPair(known)
    if (view.pairSource.value === 'unset') initFromBotSettings()
    await readSession(view, view.sessionId)
  }

  /** Chooses a model; false if there was none to choose. */
  function selectModel(value: string): boolean {
    const view = deps.view()
    const isDirect = runtimeKind() === 'direct'
    const modelId = value.trim() || (isDirect ? directDefault() : '')
    if (isDirect && !modelId) return false
    setPair(modelId, view.pairEffort.value, 'user')
    if (isDirect) {
      // Read only now: the catalog's efforts follow the chosen model.
      const { defaultReasoningEffort, reasoningEfforts } = directCatalog()
      view.pairEffort.value = reasoningEfforts?.some(({ id }) => id === defaultReasoningEffort)
        ? defaultReasoningEffort
        : ''
    }
    return true
  }

  async function persist() {
    const view = deps.view()
    const { botId, sessionId, pairSync } = view
    const modelId = view.pairModelId.value.trim()
    const effort = view.pairEffort.value.trim()
    if (runtimeKind() === 'acp' || !botId || !modelId) return
    if (!sessionId) {
      const agent = deps.draftAgent()
      if (isNative()) writeComposerPairDraft(botId, { model_id: modelId, reasoning_effort: effort })
      else if (agent) view.chosenAgent.value = { ...agent, modelId, reasoningEffort: effort }
      return
    }
    // Looked up now, since the pane may show a chat of another kind by the time the answer comes.
    const field = isNative() ? 'preferred_chat_model_id' : 'preferred_external_model_id'
    await pairSync.write(
      () => server.fetchSession(botId, sessionId),
      (current) =>
        server.updateSessionModelPreference(
          botId,
          sessionId,
          modelId,
          effort,
          current.model_preference_revision ?? '',
        ),
      (saved) => setPair(saved[field] || modelId, saved.preferred_reasoning_effort ?? '', 'session', view),
      (failure) => {
        // After any other failure the choice stays on screen, and the next message carries it.
        if (!isApiErrorCode(failure, 'session.model_preference_conflict')) return
        pairSync.dropUnsavedChoice()
        void readSession(view, sessionId)
        if (deps.view() === view) deps.onConflict(failure)
      },
    )
  }

  /** Holds back reads of the pair until `releaseReads`; `begin` is for the moment at which the message leaves. */
  function captureSend() {
    const view = deps.view()
    const pair = carried.value
    const send = view.pairSync.prepareSend()
    return {
      pair,
      begin() {
        send.begin()
        if (pair.modelId && !isChosen(view.pairSource.value)) view.pairSource.value = 'user'
      },
      finish: send.finish,
      releaseReads: send.release,
    }
  }

  watch([botSettings, isNative, deps.platformModelId], initFromBotSettings, { immediate: true })

  watch(
    deps.pinnedSubagentModelId,
    (pinned, before) => {
      const { pairEffort, pairSource } = deps.view()
      if (!isNative() || isChosen(pairSource.value) || !(pinned || before)) return
      setPair(nativeDefault(), pairEffort.value, pinned ? 'default' : pairSource.value)
    },
    { immediate: true },
  )

  watch(
    [deps.view, deps.runtimeIdentity, deps.isVisible, () => deps.session()?.id],
    ([view, identity, isVisible], [viewBefore, identityBefore]) => {
      if (deps.isPromotionPending()) return
      if (view === viewBefore && identity !== identityBefore) {
        view.pairSync.invalidate()
        setPair('', '', 'unset')
      }
      if (isVisible) void reload(view)
    },
    { immediate: true },
  )

  const snapshot = () => {
    const { pairModelId, pairEffort, pairSource } = deps.view()
    return { modelId: pairModelId.value, effort: pairEffort.value, source: pairSource.value }
  }

  return {
    modelId: computed(() => deps.view().pairModelId.value),
    effort: computed(() => deps.view().pairEffort.value),
    source: computed(() => deps.view().pairSource.value),
    carried,
    setPair,
    selectModel,
    snapshot,
    restore: ({ modelId, effort, source }: ReturnType<typeof snapshot>) => setPair(modelId, effort, source),
    persist,
    captureSend,
  }
}
