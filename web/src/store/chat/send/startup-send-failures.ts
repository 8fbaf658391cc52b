import { computed, type ComputedRef, type Ref, shallowRef } from 'vue'
import { cloneRequestedSkills } from '../../chat-list.normalize'
import { nextId } from '../ids'
import { trimmedText } from '@/utils/records'
import type {
  ChatSelection,
  ChatViewTarget,
  ChatViewTargetInput,
  OutgoingAttachment,
  RequestedSkill,
} from '../types'

/** Holds text and files of a message that never started a run, for the composer to restore. */
export interface StartupSendFailure {
  id: string
  botId: string
  /** Empty for the first message of a new chat. */
  sessionId: string
  composerScope: string
  /** Empty for a stopped send, which is no failure to the person. */
  error: string
  errorCode?: string
  requestId?: string
  traceId?: string
  restoreInput: string
  restoreAttachments?: OutgoingAttachment[]
  restoreRequestedSkills?: RequestedSkill[]
}

export interface StartupSendFailuresDeps extends Readonly<Pick<ChatSelection, 'currentBotId'>> {
  focusedViewId: Readonly<Ref<string>>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
}

export interface StartupSendFailures {
  remember: (failure: Omit<StartupSendFailure, 'id'>) => void
  /**
   * The newest failure of that composer, first of those in the target's session. Once it is cleared the one before it
   * comes up, so that texts put back one in front of the other stand in the order in which they were sent.
   */
  failureFor: (target?: ChatViewTargetInput, composerScope?: string) => StartupSendFailure | undefined
  readonly activeFailure: ComputedRef<StartupSendFailure | undefined>
  clear: (id?: string) => void
  reset: () => void
}

export function createStartupSendFailures(deps: StartupSendFailuresDeps): StartupSendFailures {
  const { currentBotId, focusedViewId, normalizeTarget } = deps
  /** Oldest first. A composer can have several: its tab moved on, or the connection failed under two messages. */
  const failures = shallowRef<readonly StartupSendFailure[]>([])

  function failureFor(target?: ChatViewTargetInput, composerScope = '') {
    const { botId, sessionId } = normalizeTarget(target)
    const scope = composerScope.trim()
    const ofBot = failures.value.filter((failure) => failure.botId === botId)
    const ofSession = (failure: StartupSendFailure) => failure.sessionId === (sessionId ?? '')
    const ofComposer = scope ? ofBot.filter((failure) => failure.composerScope === scope) : []
    const withoutComposer = ofBot.filter((failure) => !failure.composerScope && failure.sessionId)
    return ofComposer.findLast(ofSession) ?? ofComposer.at(-1) ?? withoutComposer.findLast(ofSession)
  }

  return {
    remember(failure) {
      const { restoreAttachments, restoreRequestedSkills } = failure
      const remembered: StartupSendFailure = {
        ...failure,
        id: nextId(),
        botId: failure.botId.trim(),
        sessionId: failure.sessionId.trim(),
        composerScope: failure.composerScope.trim(),
        restoreAttachments: restoreAttachments?.map((attachment) => ({ ...attachment })),
        restoreRequestedSkills: restoreRequestedSkills && cloneRequestedSkills(restoreRequestedSkills),
      }
      failures.value = [...failures.value, remembered]
    },
    failureFor,
    activeFailure: computed(() => {
      const viewId = focusedViewId.value
      return failureFor(
        undefined,
        viewId === 'chat' ? viewId : `${trimmedText(currentBotId.value)}:${viewId}`,
      )
    }),
    clear(id) {
      failures.value = id === undefined ? [] : failures.value.filter((failure) => failure.id !== id)
    },
    reset() {
      failures.value = []
    },
  }
}
