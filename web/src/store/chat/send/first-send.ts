import { shallowReactive } from 'vue'
import type { ChatViewTarget } from '../types'

/** The first message of a new chat, from its sending until the server confirmed it. */
export interface FirstSendEntry {
  /** The view of a bot that shows the message, or the invocation id once that view shows another chat. */
  key: string
  readonly invocationId: string
  accepted: boolean
  readonly requestedWorkdirId: string
  sessionId: string
  workdirId: string
  /** The socket closed before the confirmation, so the message goes out again. */
  resent: boolean
  /** The message is on screen. */
  revealed: boolean
  /** The server has accepted the message and created its session. */
  confirmed: boolean
}

type ViewOfBot = Pick<ChatViewTarget, 'botId' | 'viewId'>

export interface FirstSendTracker {
  begin: (target: ViewOfBot, invocationId: string, requestedWorkdirId: string, onReveal: () => void) => void
  accept: (invocationId: string) => void
  admit: (invocationId: string, sessionId: string, workdirId?: string) => void
  markResent: (invocationId: string) => void
  reveal: (invocationId: string) => void
  /** Shows the message too, if it isn't on screen. Returns false when there is nothing to confirm. */
  confirm: (invocationId: string) => boolean
  isConfirmed: (invocationId: string) => boolean
  isAwaitingConfirmation: (invocationId: string) => boolean
  isResent: (invocationId: string) => boolean
  awaitingConfirmationIds: () => string[]
  isSessionTentative: (sessionId: string) => boolean
  requestedWorkdirFor: (invocationId: string) => string
  entryForInvocation: (invocationId: string) => FirstSendEntry | undefined
  finish: (invocationId: string) => void
  /** None for a session that the message has not made: the view shows another chat by now. */
  entryFor: (target: ViewOfBot & Partial<ChatViewTarget>) => FirstSendEntry | undefined
  /** Call it when the view shows a new chat. A confirmed message belongs to the chat that it has made. */
  leaveView: (target: ViewOfBot) => void
  reset: () => void
}

export const firstSendKey = ({ botId, viewId }: ViewOfBot) => `${botId}:${viewId}`

export function createFirstSendTracker(): FirstSendTracker {
  const entries = shallowReactive(new Map<string, FirstSendEntry>())
  const revealSteps = new Map<string, () => void>()

  const entryForInvocation = (invocationId: string) =>
    [...entries.values()].find((entry) => entry.invocationId === invocationId)

  function awaiting(invocationId: string) {
    const entry = entryForInvocation(invocationId)
    return entry?.confirmed ? undefined : entry
  }

  function remove(entry: FirstSendEntry | undefined) {
    if (!entry) return
    entries.delete(entry.key)
    revealSteps.delete(entry.invocationId)
  }

  function reveal(invocationId: string) {
    const entry = awaiting(invocationId)
    if (!entry) return
    entry.revealed = true
    revealSteps.get(entry.invocationId)?.()
  }

  return {
    begin(target, invocationId, requestedWorkdirId, onReveal) {
      const key = firstSendKey(target)
      remove(entries.get(key))
      const entry: FirstSendEntry = {
        key,
        invocationId,
        accepted: false,
        requestedWorkdirId,
        sessionId: '',
        workdirId: '',
        resent: false,
        revealed: false,
        confirmed: false,
      }
      entries.set(key, shallowReactive(entry))
      revealSteps.set(invocationId, onReveal)
    },

    accept(invocationId) {
      const entry = entryForInvocation(invocationId)
      if (entry) entry.accepted = true
    },

    admit(invocationId, sessionId, workdirId = '') {
      const entry = entryForInvocation(invocationId)
      if (!entry || entry.sessionId) return
      entry.sessionId = sessionId
      entry.workdirId = workdirId
    },

    markResent(invocationId) {
      const entry = entryForInvocation(invocationId)
      if (entry) entry.resent = true
    },

    reveal,
    confirm(invocationId) {
      const entry = awaiting(invocationId)
      if (!entry) return false
      reveal(invocationId)
      entry.confirmed = true
      return true
    },

    isConfirmed: (invocationId) => entryForInvocation(invocationId)?.confirmed ?? false,
    isAwaitingConfirmation: (invocationId) => awaiting(invocationId) !== undefined,
    isResent: (invocationId) => awaiting(invocationId)?.resent ?? false,
    awaitingConfirmationIds: () =>
      [...entries.values()].filter(({ confirmed }) => !confirmed).map(({ invocationId }) => invocationId),

    isSessionTentative(sessionId) {
      const entry = sessionId && [...entries.values()].find((each) => each.sessionId === sessionId)
      return !!entry && !entry.confirmed
    },

    requestedWorkdirFor: (invocationId) => entryForInvocation(invocationId)?.requestedWorkdirId ?? '',
    entryForInvocation,
    finish: (invocationId) => remove(entryForInvocation(invocationId)),
    entryFor(target) {
      const entry = entries.get(firstSendKey(target))
      const isOther = !!target.sessionId && target.sessionId !== entry?.sessionId
      return isOther ? undefined : entry
    },
    leaveView(target) {
      const entry = entries.get(firstSendKey(target))
      if (!entry?.confirmed) return
      entries.delete(entry.key)
      entry.key = entry.invocationId
      entries.set(entry.key, entry)
    },

    reset() {
      entries.clear()
      revealSteps.clear()
    },
  }
}
