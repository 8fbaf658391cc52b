/*
 * Works out what kind of conversation a target means: a session, a draft for the model or a draft
 * for an external agent. `targetFor` completes the target, then consults the known sessions or the
 * staged agents, and the other two answers are drawn from its result. Nothing is stored, so each
 * call reflects what the views, sessions and drafts say at that moment.
 */
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { isAgentRuntimeType, isReadOnlySession, normalizedRuntimeType } from '../../chat-list.utils'
import { asRecord } from '@/utils/records'
import type { SessionList } from '../sessions/session-list'
import type { DraftAgents } from '../draft-agents'
import type { ChatTarget, ChatViewTargetInput } from '../types'
import type { ChatViews } from './views'

export interface ChatTargetsDeps {
  views: Pick<ChatViews, 'normalizeTarget'>
  sessions: Pick<SessionList, 'knownSessionSummary'>
  drafts: Pick<DraftAgents, 'pendingExternalAgentStateFor'>
}

export interface ChatTargets {
  targetFor: (target?: ChatViewTargetInput) => ChatTarget
  /** Also true for a session whose summary is not known yet. */
  readOnlyFor: (target?: ChatViewTargetInput) => boolean
  canForkFor: (target?: ChatViewTargetInput) => boolean
}

export function createChatTargets(deps: ChatTargetsDeps): ChatTargets {
  const { views, sessions, drafts } = deps

  function targetFor(target?: ChatViewTargetInput): ChatTarget {
    const meant = views.normalizeTarget(target)
    // Spread first in each result, so a branch can override these defaults.
    const common = { sessionId: meant.sessionId, session: null, isPendingExternalAgent: false }
    if (meant.sessionId) {
      const session = sessions.knownSessionSummary(meant.sessionId) ?? null
      // A missing summary is not taken for a model chat: `unknown` keeps the two cases apart.
      const runtimeType = session ? normalizedRuntimeType(session) : 'unknown'
      return {
        ...common,
        kind: 'session',
        session,
        runtimeType,
        isExternalAgent: isAgentRuntimeType(runtimeType),
        metadata: { ...asRecord(session?.metadata), ...asRecord(session?.runtime_metadata) },
      }
    }
    const staged = drafts.pendingExternalAgentStateFor(meant)
    if (!staged) {
      return { ...common, kind: 'draft-native', runtimeType: 'model', isExternalAgent: false, metadata: {} }
    }
    const { runtime } = staged.input
    return {
      ...common,
      kind: 'draft-external-agent',
      runtimeType: isDirectBotAgentRuntime(runtime) ? runtime : 'acp_agent',
      isExternalAgent: true,
      isPendingExternalAgent: true,
      metadata: staged.metadata,
    }
  }

  return {
    targetFor,
    readOnlyFor(target) {
      const { sessionId, session } = targetFor(target)
      // Without a summary the id decides: a draft has null and can be written to, while a session
      // not yet known stays read-only.
      return session ? isReadOnlySession(session) : sessionId !== null
    },
    // Drafts and unknown sessions have no `session` here, so the comparison is false for them.
    // Being read-only plays no part.
    canForkFor: (target) => targetFor(target).session?.type === 'chat',
  }
}
