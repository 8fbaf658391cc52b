/**
 * Chats that an external coding agent answers. Until that part exists, no draft has an agent staged and no bot
 * has a default one; emptying the composer already works, since plain drafts need it as well.
 */
import { type Ref, shallowReadonly, shallowRef } from 'vue'
import { StreamFailureError } from './send/send-failures'
import type { SessionList } from './sessions/session-list'
import type {
  ACPRuntimeStatus,
  ChatSelection,
  ChatView,
  ChatViewTarget,
  ChatViewTargetInput,
  ExternalAgentInput,
  PendingExternalAgentState,
  SelectSessionRequests,
  SessionSummary,
  Signal,
  UserScopeGeneration,
} from './types'
import type { ChatViews } from './views/views'

export interface ExternalAgentControllerDeps
  extends
    ChatSelection,
    SelectSessionRequests,
    Pick<
      ChatViews,
      | 'normalizeTarget'
      | 'isFocusedTarget'
      | 'chatView'
      | 'draftCreationKey'
      | 'draftSessionCreations'
      | 'releaseSessionRuntime'
      | 'clearHistoryView'
      | 'resetWorkspaceTargetSelection'
    >,
    Pick<SessionList, 'upsertSession' | 'rememberSession' | 'markSessionDeleted' | 'removeSessionFromList'> {
  focusedViewId: Readonly<Ref<string>>
  userScopeGeneration: UserScopeGeneration
  promoteDraftView: ChatViews['promoteDraftChatView']
  stopSessionRuntime: (botId: string, sessionId: string) => void
  removeSessionView: (botId: string, sessionId: string) => void
  ensureBot: () => Promise<string | null>
  draftWorkdirIdFor: (botId: string) => string
  draftFolderPathFor: (botId: string) => string
}

export interface DraftViewRequest {
  botId: string
  viewId: string
  expectedSessionId: string | null
  explicitSelection: true
  input: ExternalAgentInput | null
  activate: boolean
}

export interface DraftViewCommand {
  isCurrent: () => boolean
  finish: () => void
}

export interface EmptyComposerOptions {
  /** True unless told otherwise. */
  clearPendingExternalAgent?: boolean
  explicitSelection?: boolean
  draftIntent?: boolean
}

type RuntimeAnswer = Promise<ACPRuntimeStatus | undefined>

export interface ACPRuntimeRegistry {
  readonly acpRuntimeStatuses: Readonly<Ref<ReadonlyMap<string, ACPRuntimeStatus>>>
  readonly acpRuntimePending: Readonly<Ref<ReadonlyMap<string, true>>>
  acpRuntimeKey: (botId: string, sessionId: string) => string
  clearACPRuntimeStatus: (botId: string, sessionId: string) => void
  ensureACPRuntime: (sessionId?: string) => RuntimeAnswer
  refreshACPRuntimeFor: (botId: string, sessionId: string) => RuntimeAnswer
  setACPRuntimeModel: (modelId: string, sessionId?: string) => RuntimeAnswer
  setACPRuntimeMode: (modeId: string, sessionId?: string) => RuntimeAnswer
  setACPRuntimeReasoning: (effort: string, sessionId?: string) => RuntimeAnswer
}

/** The agent of the focused draft. */
export interface ExternalAgentStaging {
  readonly pendingExternalAgentSessionInput: Readonly<Ref<ExternalAgentInput | null>>
  readonly pendingExternalAgentSessionMetadata: Readonly<Ref<Record<string, unknown> | null>>
  readonly pendingACPRuntimeStatus: Readonly<Ref<ACPRuntimeStatus | null>>
  readonly pendingACPRuntimeEnsuring: Readonly<Ref<boolean>>
  clearPendingExternalAgentSession: () => void
  cacheDefaultExternalAgentSession: (input: ExternalAgentInput | null) => void
}

/** The agents of all drafts, each named by its target. */
export interface ExternalAgentOrchestration {
  stageExternalAgentSession: (
    input: ExternalAgentInput,
    options?: { explicitSelection?: boolean },
    target?: ChatViewTargetInput,
  ) => void
  stageDefaultExternalAgentSession: (input: ExternalAgentInput, target?: ChatViewTargetInput) => void
  resetToEmptyComposer: (options?: EmptyComposerOptions, target?: ChatViewTargetInput) => void
  ensurePendingACPRuntime: (target?: ChatViewTargetInput) => RuntimeAnswer
  setPendingACPModel: (modelId: string, target?: ChatViewTargetInput) => RuntimeAnswer
  setPendingACPReasoning: (effort: string, target?: ChatViewTargetInput) => RuntimeAnswer
  setPendingACPMode: (modeId: string, target?: ChatViewTargetInput) => RuntimeAnswer
  setPendingRuntimeMode: (modeId: string, target?: ChatViewTargetInput, kind?: 'permission' | 'plan') => void
  pendingExternalAgentStateFor: (target?: ChatViewTargetInput) => PendingExternalAgentState | undefined
  pendingExternalAgentMatchesInput: (input: ExternalAgentInput, target?: ChatViewTargetInput) => boolean
  saveLiveDraftExternalAgentStage: () => void
  activateDraftExternalAgentStage: (target: ChatViewTargetInput) => void
  discardEvictedDraft: (view: ChatView) => void
}

export interface ExternalAgentController {
  readonly runtimeRegistry: ACPRuntimeRegistry
  readonly staging: ExternalAgentStaging
  readonly orchestration: ExternalAgentOrchestration
  readonly defaults: {
    settingsForAgent: (
      botId: string,
      agentId: string,
    ) => Promise<{ botAgentId?: string; projectPath?: string }>
    defaultRuntimeIsExternalAgent: (botId: string) => Promise<boolean>
    stageFromSettings: (requestId: number) => Promise<void>
  }
  readonly sessions: {
    createExternalAgentSession: (input: ExternalAgentInput) => Promise<{ session: SessionSummary }>
    /** Answers a target that has a session, made for the draft's agent when need be. */
    ensureChatViewSession: (target: ChatViewTarget, firstPrompt?: string) => Promise<ChatViewTarget>
  }
  readonly draftViewRequested: Signal<DraftViewRequest>
  requestDraftView: (
    target: ChatViewTargetInput,
    input: ExternalAgentInput | null,
    activate?: boolean,
  ) => void
  applyDraftViewRequest: (request: DraftViewRequest, mirrorGlobalSelection: boolean) => void
  beginDraftViewCommand: (target: ChatViewTargetInput) => DraftViewCommand
  invalidateDraftViewCommand: (target: ChatViewTargetInput) => void
  reset: () => void
}

export function createExternalAgentController(deps: ExternalAgentControllerDeps): ExternalAgentController {
  const none = async () => undefined
  const nothing = () => {}
  const draftViewRequested = shallowRef<(DraftViewRequest & { seq: number }) | null>(null)
  const commandVersions = new Map<string, number>()
  let lastVersion = 0
  let lastRequest = 0

  const unavailable = () => new Error('External agents are not available yet')
  const invalidateDraftViewCommand = (target: ChatViewTargetInput) => {
    commandVersions.delete(deps.draftCreationKey(target))
  }

  function resetToEmptyComposer(options: EmptyComposerOptions = {}, target?: ChatViewTargetInput) {
    const draft = { ...deps.normalizeTarget(target), sessionId: null }
    deps.resetWorkspaceTargetSelection(draft)
    invalidateDraftViewCommand(draft)
    deps.bumpSelectSessionRequest()
    const { currentBotId, sessionId } = deps
    if (currentBotId.value && sessionId.value) deps.releaseSessionRuntime(currentBotId.value, sessionId.value)
    // First, so that what is cleared is the draft: other panels may go on showing the session.
    sessionId.value = null
    deps.clearHistoryView()
    deps.explicitSelection.value = options.explicitSelection === true
    deps.draftIntent.value = options.draftIntent ?? options.explicitSelection === true
  }

  return {
    runtimeRegistry: {
      acpRuntimeStatuses: shallowRef(new Map()),
      acpRuntimePending: shallowRef(new Map()),
      acpRuntimeKey: (botId, sessionId) =>
        botId.trim() && sessionId.trim() ? `${botId.trim()}:${sessionId.trim()}` : '',
      clearACPRuntimeStatus: nothing,
      ensureACPRuntime: none,
      refreshACPRuntimeFor: none,
      setACPRuntimeModel: none,
      setACPRuntimeMode: none,
      setACPRuntimeReasoning: none,
    },
    staging: {
      pendingExternalAgentSessionInput: shallowRef(null),
      pendingExternalAgentSessionMetadata: shallowRef(null),
      pendingACPRuntimeStatus: shallowRef(null),
      pendingACPRuntimeEnsuring: shallowRef(false),
      clearPendingExternalAgentSession: nothing,
      cacheDefaultExternalAgentSession: nothing,
    },
    orchestration: {
      stageExternalAgentSession: nothing,
      stageDefaultExternalAgentSession: nothing,
      resetToEmptyComposer,
      ensurePendingACPRuntime: none,
      setPendingACPModel: none,
      setPendingACPReasoning: none,
      setPendingACPMode: none,
      setPendingRuntimeMode: nothing,
      pendingExternalAgentStateFor: () => undefined,
      pendingExternalAgentMatchesInput: () => false,
      saveLiveDraftExternalAgentStage: nothing,
      activateDraftExternalAgentStage: nothing,
      discardEvictedDraft: (view) => invalidateDraftViewCommand({ ...view, sessionId: null }),
    },
    defaults: {
      settingsForAgent: async () => ({}),
      defaultRuntimeIsExternalAgent: async () => false,
      stageFromSettings: async () => {},
    },
    sessions: {
      createExternalAgentSession: () => Promise.reject(unavailable()),
      ensureChatViewSession: async (target) => {
        if (!target.sessionId) throw new StreamFailureError('Session not selected', 'startup')
        return target
      },
    },
    draftViewRequested: shallowReadonly(draftViewRequested),
    requestDraftView(target, input, activate = deps.isFocusedTarget(target)) {
      const { botId, viewId, sessionId } = deps.normalizeTarget(target)
      draftViewRequested.value = {
        botId,
        viewId,
        expectedSessionId: sessionId,
        explicitSelection: true,
        input,
        activate,
        seq: ++lastRequest,
      }
    },
    applyDraftViewRequest({ botId, viewId, explicitSelection }, mirrorGlobalSelection) {
      const draft = { botId, viewId, sessionId: null }
      if (mirrorGlobalSelection) resetToEmptyComposer({ explicitSelection, draftIntent: true }, draft)
      else deps.chatView(draft).transcript.clearHistoryView()
    },
    beginDraftViewCommand(target) {
      const key = deps.draftCreationKey(target)
      const version = ++lastVersion
      commandVersions.set(key, version)
      const isCurrent = () => commandVersions.get(key) === version
      return { isCurrent, finish: () => void (isCurrent() && commandVersions.delete(key)) }
    },
    invalidateDraftViewCommand,
    reset() {
      draftViewRequested.value = null
      commandVersions.clear()
    },
  }
}
