/**
 * Holds every input from the moment it leaves its composer until the server has acknowledged it or a composer has it
 * back. Sends nothing by itself.
 */
import { computed, type ComputedRef, type Ref, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { trimmedText } from '@/utils/records'
import { cloneRequestedSkills } from '../../chat-list.normalize'
import { nextId } from '../ids'
import type { ChatSelection, ChatViewTarget, ChatViewTargetInput } from '../types'
import type { UnsentInput, UnsentInputs } from './unsent-inputs'

export interface FailureText {
  /** Empty for a stopped send, which is no failure to the user. */
  error: string
  errorCode?: string
  requestId?: string
  traceId?: string
}

/** Holds text and files of a message that never started a run, for a composer to restore. */
export interface StartupSendFailure extends Omit<UnsentInput, 'error'>, FailureText {
  /** The input was found on the device, where another window may take it first. */
  isRecovered?: boolean
}

type NewFailure = Omit<StartupSendFailure, 'id' | 'writtenAt'> & { id?: string; writtenAt?: number }

export interface StartupSendFailuresDeps extends Readonly<Pick<ChatSelection, 'currentBotId'>> {
  focusedViewId: Readonly<Ref<string>>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  unsentInputs: UnsentInputs
  /** The tab that wrote the input is open, and still shows its chat. */
  isWriterOpen: (input: UnsentInput) => boolean
  /** The text for a request that got no answer. */
  unansweredMessage: (wasTransmitted: boolean) => string
}

export interface StartupSendFailures {
  /** Keeps the input of a request that is about to be made. */
  keep: (input: Omit<UnsentInput, 'writtenAt'>) => void
  markTransmitted: (id: string) => void
  /** Drops a kept input: the server has it, or the composer has it back. */
  release: (id: string) => void
  /** Turns a kept input into a failure; without a text, into one that got no answer. */
  giveBack: (id: string, failure?: FailureText & Pick<UnsentInput, 'queueKey'>) => void
  /** Adds a failure. With the id of a kept input, it replaces that. */
  remember: (failure: NewFailure) => void
  /** Reads from the device what closed windows and earlier pages left there. */
  recover: () => Promise<void>
  /** The newest failure of that composer, first of those in the target's session. */
  failureFor: (target?: ChatViewTargetInput, composerScope?: string) => StartupSendFailure | undefined
  /** The inputs that wait for a composer that shows this chat, in the order of writing. */
  waitingFor: (target: ChatViewTarget, composerScope: string) => StartupSendFailure[]
  readonly activeFailure: ComputedRef<StartupSendFailure | undefined>
  clear: (id?: string) => void
  /** Drops the inputs of a chat that the user has deleted. */
  releaseSession: (botId: string, sessionId: string) => void
  /** Moves the inputs of a chat that is gone to the new chat in its place. */
  moveToNewChat: (botId: string, sessionId: string) => void
  /** Forgets what is in memory. The device's copies go at a sign-out, and stay over a change of team. */
  reset: () => void
}

export function createStartupSendFailures(deps: StartupSendFailuresDeps): StartupSendFailures {
  const { currentBotId, focusedViewId, normalizeTarget, unsentInputs } = deps
  const onTheirWay = new Map<string, UnsentInput>()
  /** Oldest first. */
  const failures = shallowRef<readonly StartupSendFailure[]>([])
  /** Ids of chats that a new chat has replaced. */
  const replacedSessions = new Set<string>()
  const user = createGeneration()

  const isKnown = (id: string) => onTheirWay.has(id) || failures.value.some((failure) => failure.id === id)

  function add(added: readonly StartupSendFailure[]) {
    const others = failures.value.filter(({ id }) => !added.some((failure) => failure.id === id))
    failures.value = [...others, ...added].sort((a, b) => a.writtenAt - b.writtenAt)
  }

  function remember({ id = nextId(), restoreAttachments, restoreRequestedSkills, ...failure }: NewFailure) {
    const remembered: StartupSendFailure = {
      ...failure,
      id,
      writtenAt: failure.writtenAt ?? Date.now(),
      botId: failure.botId.trim(),
      sessionId: replacedSessions.has(failure.sessionId.trim()) ? '' : failure.sessionId.trim(),
      composerScope: failure.composerScope.trim(),
      restoreAttachments: restoreAttachments?.map((attachment) => ({ ...attachment })),
      restoreRequestedSkills: restoreRequestedSkills && cloneRequestedSkills(restoreRequestedSkills),
    }
    onTheirWay.delete(id)
    unsentInputs.save(remembered)
    add([remembered])
  }

  function release(id: string) {
    if (onTheirWay.delete(id)) unsentInputs.remove(id)
  }

  function clear(id?: string) {
    const cleared = failures.value.filter((failure) => id === undefined || failure.id === id)
    failures.value = failures.value.filter((failure) => !cleared.includes(failure))
    for (const failure of cleared) unsentInputs.remove(failure.id)
  }

  const isOfSession = (botId: string, sessionId: string) => (input: UnsentInput) =>
    input.botId === botId && input.sessionId === sessionId

  const unanswered = (input: UnsentInput) => input.error ?? deps.unansweredMessage(!!input.wasTransmitted)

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
    keep(input) {
      const kept = { ...input, writtenAt: Date.now() }
      onTheirWay.set(kept.id, kept)
      unsentInputs.save(kept)
    },
    markTransmitted(id) {
      const input = onTheirWay.get(id)
      if (!input || input.wasTransmitted) return
      input.wasTransmitted = true
      unsentInputs.save(input)
    },
    release,
    giveBack(id, failure) {
      const input = onTheirWay.get(id)
      if (input) remember({ ...input, error: unanswered(input), ...failure })
    },
    remember,

    async recover() {
      const isCurrent = user.begin()
      const found = await unsentInputs.leftBehind(isKnown)
      const left = found.filter(({ id }) => !isKnown(id) && unsentInputs.has(id))
      if (!isCurrent() || left.length === 0) return
      add(left.map((input) => ({ ...input, error: unanswered(input), isRecovered: true })))
    },

    failureFor,
    waitingFor: ({ botId, sessionId }, composerScope) =>
      failures.value.filter(
        (failure) =>
          failure.botId === botId &&
          failure.sessionId === (sessionId ?? '') &&
          (failure.composerScope === composerScope || !deps.isWriterOpen(failure)) &&
          (!failure.isRecovered || unsentInputs.has(failure.id)),
      ),
    activeFailure: computed(() => {
      const viewId = focusedViewId.value
      return failureFor(
        undefined,
        viewId === 'chat' ? viewId : `${trimmedText(currentBotId.value)}:${viewId}`,
      )
    }),
    clear,
    releaseSession(botId, sessionId) {
      const isMeant = isOfSession(botId, sessionId)
      for (const { id } of [...onTheirWay.values()].filter(isMeant)) release(id)
      for (const { id } of failures.value.filter(isMeant)) clear(id)
    },
    moveToNewChat(botId, sessionId) {
      replacedSessions.add(sessionId)
      for (const failure of failures.value.filter(isOfSession(botId, sessionId))) remember(failure)
    },
    reset() {
      user.advance()
      replacedSessions.clear()
      onTheirWay.clear()
      failures.value = []
    },
  }
}
