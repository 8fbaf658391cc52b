/**
 * Where a sent message comes to rest. It is parked near the top of the view, and its turn keeps empty room below it (the
 * reserve), so that the reply grows into sight instead of pushing the message away.
 */
import { nextTick, shallowReactive, shallowRef, watch } from 'vue'
import { prefersReducedMotion } from '@/utils/environment'
import { animateTurnEntrance } from './send-motion'
import { lowestScrollTop } from './smooth-scroll'
import {
  findMessageElement,
  getElementAbsoluteTop,
  lastTurnElement,
  messageJumpTarget,
  restingOffset,
  turnContent,
  turnOfMessage,
} from './transcript-places'

const TURN_ENTRANCE_MAX_DISTANCE_PX = 80

/** Undoes everything that arming a pin did, unless another one was armed since. */
export type PinRollback = () => void

export interface Scroller {
  readonly root: () => HTMLElement | null
  /**
   * What stays in its place while the content or the pane changes: the end, the sent message that was parked, or the line
   * that was read before a look elsewhere. The reader lets go of it by scrolling.
   */
  held: 'end' | 'message' | 'line' | undefined
  /** Ends the smooth scroll that is under way, with the entrance that belongs to it. */
  cancel: () => void
  /** `onRelease` is called at the end, also after a cancel. */
  scrollSmoothly: (root: HTMLElement, target: () => number, onRelease?: () => void) => void
  /** Registers a motion that `cancel` ends too. */
  alsoCancel: (stop: () => void) => void
  scrollAtOnce: (root: HTMLElement, top: number) => void
  /** Brings what is held back to its place. */
  keep: () => void
}

export interface TurnPinsOptions {
  scroller: Scroller
  messages: () => readonly { id: string; role: string }[]
  /** The height of the pane above the composer. */
  room: () => number
}

export function createTurnPins({ scroller, messages, room }: TurnPinsOptions) {
  /** The least height of a turn, in whole pixels. */
  const turnReserves = shallowReactive(new Map<string, number>())
  /** The pin that waits for its message to be drawn: any but `anchorId`. */
  let pending: { anchorId: string | undefined; hold?: number } | undefined
  let pinnedTurnId: string | undefined
  const roomAtPin = shallowRef(0)
  let attempts = 0
  let appliedAttempt = 0

  const lastUserMessageId = () => messages().findLast(({ role }) => role === 'user')?.id

  /**
   * The composer shrinks after a send, as its lines and files go, and grows when it asks something; the pane is pulled
   * larger. The reserve follows the room between them, or the message would move.
   */
  const minHeightOf = (reserve: number) => `${Math.max(0, reserve + room() - roomAtPin.value)}px`

  function setReserve(turnId: string, height: number, turn?: HTMLElement) {
    turnReserves.set(turnId, height)
    // Set on the element at once, since the next measurement has to include it.
    if (turn) turn.style.minHeight = minHeightOf(height)
  }

  function arm(anchorId = lastUserMessageId()): PinRollback {
    const attempt = ++attempts
    const root = scroller.root()
    const before = {
      // The line is no longer known once something has scrolled.
      held: scroller.held === 'line' ? undefined : scroller.held,
      pending,
      pinnedTurnId,
      reserves: [...turnReserves],
      roomAtPin: roomAtPin.value,
      top: root?.scrollTop ?? 0,
    }
    scroller.held = undefined
    pending = { anchorId: anchorId || undefined }

    return () => {
      if (attempt !== attempts) return
      attempts++
      if (appliedAttempt === attempt) scroller.cancel()
      scroller.held = before.held
      pending = before.pending
      pinnedTurnId = before.pinnedTurnId
      roomAtPin.value = before.roomAtPin
      turnReserves.clear()
      for (const [turnId, height] of before.reserves) turnReserves.set(turnId, height)
      void nextTick(() => {
        if (before.held) scroller.keep()
        else if (root) scroller.scrollAtOnce(root, Math.min(before.top, lowestScrollTop(root)))
      })
    }
  }

  /** The turn that is answered anew keeps its height for now: what the reader looks at must not jump. */
  function armRestart(oldId: string, newId: string, anchorId: string | undefined): PinRollback {
    const root = scroller.root()
    const oldTurn = root ? turnOfMessage(root, oldId) : undefined
    const hold = oldTurn?.offsetHeight ?? 0
    const rollback = arm(anchorId)
    pending = { anchorId, hold }
    roomAtPin.value = room()
    if (pinnedTurnId === oldId) {
      turnReserves.delete(oldId)
      pinnedTurnId = newId
    }
    if (hold > 0) setReserve(newId, hold, oldTurn)
    return rollback
  }

  /** Parks the new message once it is drawn. Returns whether it did. */
  function tryApply(): boolean {
    const root = scroller.root()
    const promptId = lastUserMessageId()
    if (!pending || !root || !promptId || promptId === pending.anchorId) return false
    const turn = lastTurnElement(root)
    const prompt = findMessageElement(root, promptId)
    if (!turn || !prompt || !turn.contains(prompt)) return false
    const { hold } = pending
    pending = undefined
    scroller.held = 'message'
    if (pinnedTurnId && pinnedTurnId !== promptId) retireReserve(root, pinnedTurnId)
    pinnedTurnId = promptId
    appliedAttempt = attempts
    roomAtPin.value = room()

    const turnTop = getElementAbsoluteTop(turn, root)
    const promptOffset = getElementAbsoluteTop(prompt, root) - turnTop
    const roomBelow = Number.parseFloat(getComputedStyle(root.firstElementChild ?? root).paddingBottom) || 0
    const viewHeight = root.clientHeight
    const needed = viewHeight - roomBelow - restingOffset(root) + promptOffset
    // No more than that: a chat that is looked at again begins at the end of this room.
    const reserve = Math.max(Math.round(needed), 0)
    const held = Math.max(reserve, hold ?? 0)
    setReserve(promptId, held, turn)

    const target = () => parkedTop(root) ?? root.scrollTop
    const settle = held > reserve ? () => settleHold(root, promptId, held, reserve) : undefined
    if (prefersReducedMotion()) {
      scroller.cancel()
      scroller.keep()
      settle?.()
      return true
    }
    const restsAt = turnTop + promptOffset - Math.min(Math.max(target(), 0), lowestScrollTop(root))
    const isRestart = hold !== undefined
    const fromY = Math.min(
      TURN_ENTRANCE_MAX_DISTANCE_PX,
      viewHeight - roomBelow - prompt.offsetHeight - restsAt,
      turn.offsetHeight - prompt.offsetHeight,
    )
    scroller.scrollSmoothly(root, target, settle)
    if (!isRestart) scroller.alsoCancel(animateTurnEntrance(turn, fromY, () => {}))
    return true
  }

  /** The scroll position that parks the pinned message. */
  const parkedTop = (root: HTMLElement) => (pinnedTurnId ? messageJumpTarget(root, pinnedTurnId) : undefined)

  /** Tries at once as well: if the turn is drawn already, no further change would apply the pin. */
  function pinAfterSteer(anchorId: string): PinRollback {
    const rollback = arm(anchorId)
    void nextTick(tryApply)
    return rollback
  }

  /** Takes the empty room of an earlier turn away without moving what is on screen. */
  function retireReserve(root: HTMLElement, turnId: string) {
    turnReserves.delete(turnId)
    const turn = turnOfMessage(root, turnId)
    if (!turn) return
    const before = turn.offsetHeight
    turn.style.minHeight = ''
    const removed = before - turn.offsetHeight
    const hidden = root.scrollTop - getElementAbsoluteTop(turn, root) - turn.offsetHeight
    if (removed > 0 && hidden > 0) root.scrollTop -= Math.min(removed, hidden)
  }

  /** The height that a restarted turn kept gives way to its reserve, unless that would pull the view up. */
  function settleHold(root: HTMLElement, turnId: string, held: number, reserve: number) {
    const turn = turnOfMessage(root, turnId)
    const content = turn && turnContent(turn)
    if (!content || turnReserves.get(turnId) !== held) return
    const removed = turn.offsetHeight - Math.max(content.offsetHeight, reserve)
    if (removed > 0 && root.scrollTop > lowestScrollTop(root) - removed) return
    setReserve(turnId, reserve, turn)
  }

  // The message of a pinned turn stands under another id once the server has stored it.
  watch(
    () => messages().map(({ id }) => id),
    (ids) => {
      const height = pinnedTurnId && turnReserves.get(pinnedTurnId)
      if (!pinnedTurnId || !height || ids.includes(pinnedTurnId)) return
      turnReserves.delete(pinnedTurnId)
      pinnedTurnId = lastUserMessageId()
      if (pinnedTurnId) turnReserves.set(pinnedTurnId, height)
    },
  )

  /** The height of the room that a turn keeps and that its reply has not filled yet. */
  function emptyRoom(turn: HTMLElement): number {
    const content = turn.style.minHeight ? turnContent(turn) : undefined
    const heightOf = (element: HTMLElement) => element.getBoundingClientRect().height
    return content ? Math.max(0, heightOf(turn) - heightOf(content)) : 0
  }

  function emptyReserve(root: HTMLElement): number {
    const turn = turnReserves.size > 0 ? lastTurnElement(root) : undefined
    return turn ? emptyRoom(turn) : 0
  }

  // A message that isn't parked, as a colleague's, takes over the room that the reply before it has left empty. Below that
  // room it would be out of sight.
  watch(
    lastUserMessageId,
    (id) => {
      const root = scroller.root()
      const former = root && pinnedTurnId && turnOfMessage(root, pinnedTurnId)
      const turn = root && lastTurnElement(root)
      if (!id || !pinnedTurnId || id === pinnedTurnId || pending || !former || !turn) return
      const gap = turn.getBoundingClientRect().top - former.getBoundingClientRect().bottom
      const left = Math.ceil(emptyRoom(former) - gap)
      if (left <= 0) return
      if (scroller.held === 'message') scroller.held = undefined
      roomAtPin.value = room()
      // First the new room, then the old one: a shorter transcript would move the view.
      setReserve(id, left, turn)
      retireReserve(root, pinnedTurnId)
      pinnedTurnId = id
    },
    { flush: 'post' },
  )

  return {
    tryApply,
    parkedTop,
    emptyReserve,
    hasPin: () => !!pending || !!pinnedTurnId,
    turnReserveStyle(turnId: string) {
      const height = turnReserves.get(turnId)
      return height === undefined ? undefined : { minHeight: minHeightOf(height) }
    },
    forget() {
      attempts++
      pending = undefined
      pinnedTurnId = undefined
      turnReserves.clear()
    },

    pinAfterSend: () => arm(),
    pinAfterSteer,
    /** A message waits to be parked. */
    isPending: () => !!pending,
    pinAfterEdit: (editedId: string, replacementId: string) => armRestart(editedId, replacementId, editedId),
    pinAfterRetry: (promptId: string) => armRestart(promptId, promptId, undefined),
  }
}
