/** Chats that an external coding agent answers: joins the parts, and lets commands open drafts safely. */
import type * as chatApi from '@/composables/api/useChat.chat-api'
import { type ACPRuntimeTransport, createACPRuntimeRegistry } from './acp-runtime-registry'
import { createExternalAgentDefaults, type ExternalAgentDefaultsDeps } from './external-agent-defaults'
import { normalizedExternalAgentInput } from './external-agent-input'
import { createExternalAgentOrchestration } from './external-agent-orchestration'
import { createExternalAgentSessions, type ExternalAgentSessionsDeps } from './external-agent-sessions'
import { createExternalAgentStaging } from './external-agent-staging'
import type { SelectionWriter, NewChatChoice } from './selection-writer'
import { createSignal } from './signal'
import type {
  ChatViewTargetInput,
  ExternalAgentInput,
  SelectSessionRequests,
  UserScopeGeneration,
} from './types'
import type { ChatViews } from './views/views'

export type ExternalAgentApi = ACPRuntimeTransport &
  Pick<typeof chatApi, 'createSession' | 'deleteSession' | 'fetchSessions' | 'fetchACPAgentOptions'> & {
    fetchExternalAgentSettings: ExternalAgentDefaultsDeps['fetchSettings']
  }

export interface ExternalAgentControllerDeps {
  selection: SelectionWriter
  selectRequests: SelectSessionRequests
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
  explicitSelection: true
  input: ExternalAgentInput | null
  activate: boolean
}

export interface DraftViewCommand {
  isCurrent: () => boolean
  finish: () => void
}

export type ExternalAgentController = ReturnType<typeof createExternalAgentController>

export function createExternalAgentController(deps: ExternalAgentControllerDeps) {
  const { selection, selectRequests, views, api, userScopeGeneration } = deps
  const draftViewRequested = createSignal<DraftViewRequest>()
  /** The newest command of each draft. */
  const commands = new Map<string, DraftViewCommand>()

  function invalidateDraftViewCommand(target: ChatViewTargetInput) {
    commands.delete(views.draftCreationKey(target))
  }

  function openNewChat(choice: NewChatChoice) {
    const { currentBotId, sessionId } = selection
    if (currentBotId.value && sessionId.value)
      views.releaseSessionRuntime(currentBotId.value, sessionId.value)
    // Show the new chat first, so that the draft's view is cleared: other panels may go on showing the session.
    selection.showNewChat(choice)
    // A first message that is being sent there stays on screen.
    if (!views.firstSend.entryFor(views.normalizeTarget())) views.clearHistoryView()
  }

  const runtimeRegistry = createACPRuntimeRegistry({ selection, transport: api })
  const staging = createExternalAgentStaging({
    selection,
    bumpSelectSessionRequest: selectRequests.bumpSelectSessionRequest,
    openNewChat,
    draftFolderPathFor: deps.draftFolderPathFor,
    fetchOptions: api.fetchACPAgentOptions,
  })
  const orchestration = createExternalAgentOrchestration({
    staging,
    normalizeTarget: views.normalizeTarget,
    invalidateDraftCommand: invalidateDraftViewCommand,
    resetWorkspaceTargetSelection: views.resetWorkspaceTargetSelection,
  })
  const defaults = createExternalAgentDefaults({
    selection,
    staging,
    orchestration,
    userScopeGeneration,
    fetchSettings: api.fetchExternalAgentSettings,
  })
  const sessions = createExternalAgentSessions({
    selection,
    orchestration,
    views,
    sessionList: deps.sessionList,
    api,
    userScopeGeneration,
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
    staging,
    orchestration,
    defaults,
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
        explicitSelection: true,
        input: input && normalizedExternalAgentInput(input),
        activate,
      })
    },
    applyDraftViewRequest(
      { botId, viewId, input, explicitSelection }: DraftViewRequest,
      mirrorGlobalSelection: boolean,
    ) {
      const draft = { botId, viewId, sessionId: null }
      if (mirrorGlobalSelection) {
        if (input) orchestration.stageNewExternalAgentSession(input, draft)
        else orchestration.resetToEmptyComposer({ explicitSelection, draftIntent: true }, draft)
        return
      }
      views.chatView(draft).transcript.clearHistoryView()
      orchestration.forgetDraftExternalAgentStage(draft)
      if (input) {
        orchestration.rememberDraftExternalAgentStage(draft, {
          botId,
          input: normalizedExternalAgentInput(input),
          options: null,
        })
      }
    },

    beginDraftViewCommand(target: ChatViewTargetInput): DraftViewCommand {
      const key = views.draftCreationKey(target)
      const command: DraftViewCommand = {
        isCurrent: () => commands.get(key) === command,
        finish() {
          if (command.isCurrent()) commands.delete(key)
        },
      }
      commands.set(key, command)
      return command
    },
    invalidateDraftViewCommand,

    reset() {
      staging.clearPendingExternalAgentSession()
      staging.clearDefaultExternalAgentInputs()
      orchestration.reset()
      runtimeRegistry.resetExternalAgentRuntimeRegistry()
      draftViewRequested.clear()
      commands.clear()
    },
  }
}
