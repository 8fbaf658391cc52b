/*
 * Types the resolving of a chat view's input into a target, and the questions of whether that
 * target is read-only or can be forked. The answers may draw on the current selection, known
 * session summaries and pending external agent state.
 */
import type { ComputedRef, Ref } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type { SessionList } from './session-list'
import type {
  ChatSelection,
  ChatTarget,
  ChatViewTarget,
  ChatViewTargetInput,
  PendingExternalAgentState,
} from './types'

export interface ChatTargetsDeps
  extends
    Readonly<Pick<ChatSelection, 'currentBotId' | 'explicitSelection'>>,
    Pick<SessionList, 'knownSessionSummary'> {
  focusedViewId: Readonly<Ref<string>>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  /**
   * Undefined means that nothing is pending for the target.
   */
  pendingExternalAgentStateFor: (target: ChatViewTargetInput) => PendingExternalAgentState | undefined
}

export interface ChatTargets {
  /**
   * The input may be left out here and in the two checks below.
   */
  targetFor: (target?: ChatViewTargetInput) => ChatTarget
  readonly activeTarget: ComputedRef<ChatTarget>
  /** True as well for a session whose summary is not known yet. */
  readOnlyFor: (target?: ChatViewTargetInput) => boolean
  canForkFor: (target?: ChatViewTargetInput) => boolean
}

export function createChatTargets(deps: ChatTargetsDeps): ChatTargets {
  return notBuiltYet('createChatTargets', deps)
}
