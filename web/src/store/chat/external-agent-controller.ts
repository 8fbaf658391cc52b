/** Chats that an external coding agent answers: joins the parts, and lets commands open drafts safely. */
import type * as chatApi from '@/composables/api/useChat.chat-api'
import { type ACPRuntimeTransport, createACPRuntimeRegistry } from './acp-runtime-registry'
import { createDraftAgents } from './draft-agents'
import { normalizedExternalAgentInput } from './external-agent-input'
import { createExternalAgentSessions, type ExternalAgentSessionsDeps } from './external-agent-sessions'
import type { SelectionWriter } from './selection-writer'
import { createSignal } from './signal'
import type { ChatViewTargetInput, ExternalAgentInput, UserScopeGeneration } from './types'
import type { ChatViews } from './views/views'

export type ExternalAgentApi = ACPRuntimeTransport &
  Pick<typeof chatApi, 'createSession' | 'deleteSession' | 'fetchSessions' | 'fetchACPAgentOptions'>

export interface ExternalAgentControllerDeps {
  selection: SelectionWriter
  views: ChatViews
  sessionList: ExternalAgentSessionsDeps['sessionList']
  api: ExternalAgentApi
  userScopeGeneration: UserScopeGeneration
  stopSessionRuntime: (botId: string, sessionId: string) => void
  ensureBot: () => Promise<string | null>
  draftWorkdirIdFor: (botId: string) => string
  draftFolderPathFor: (botId: string) => string
}

export interface DraftViewRequest {
  botId: string
  viewId: string
  expectedSessionId: string | null
  /** Null for a new chat that the bot itself answers. */
  input: ExternalAgentInput | null
  activate: boolean
}

export type ExternalAgentController = ReturnType<typeof createExternalAgentController>

export function createExternalAgentController(deps: ExternalAgentControllerDeps) {
  const { selection, views, api } = deps
  const draftViewRequested = createSignal<DraftViewRequest>()
  const runtimeRegistry = createACPRuntimeRegistry({ selection, transport: api })
  const drafts = createDraftAgents({
    views,
    draftFolderPathFor: deps.draftFolderPathFor,
    fetchOptions: api.fetchACPAgentOptions,
  })
  const sessions = createExternalAgentSessions({
    selection,
    drafts,
    views,
    sessionList: deps.sessionList,
    api,
    userScopeGeneration: deps.userScopeGeneration,
    ensureBot: deps.ensureBot,
    draftWorkdirIdFor: deps.draftWorkdirIdFor,
    forgetSession(botId, sessionId) {
      deps.stopSessionRuntime(botId, sessionId)
      views.chatViews.removeSession(botId, sessionId)
      runtimeRegistry.clearACPRuntimeStatus(botId, sessionId)
    },
  })

  return {
    runtimeRegistry,
    drafts,
    sessions,
    draftViewRequested: draftViewRequested.signal,

    requestDraftView(
      target: ChatViewTargetInput,
      input: ExternalAgentInput | null,
      activate = views.isFocusedTarget(target),
    ) {
      const { botId, viewId, sessionId } = views.normalizeTarget(target)
      draftViewRequested.raise({
        botId,
        viewId,
        expectedSessionId: sessionId,
        input: input && normalizedExternalAgentInput(input),
        activate,
      })
    },
    /** Begins the view's new chat anew. The tab that shows it selects it. */
    applyDraftViewRequest({ botId, viewId, input }: DraftViewRequest) {
      const draft = { botId, viewId, sessionId: null }
      views.chatView(draft).transcript.clearHistoryView()
      if (!input) views.resetWorkspaceTargetSelection(draft)
      drafts.chooseAgent(input, draft)
    },

    reset() {
      drafts.reset()
      runtimeRegistry.resetExternalAgentRuntimeRegistry()
      draftViewRequested.clear()
    },
  }
}
