/**
 * Follows the live run of every subscribed session through numbered snapshots and deltas. Whatever doesn't
 * continue exactly the state held here is answered with a request for a fresh snapshot.
 */
import { applyRunPatch } from './run-patch'
import { createEmptyRuntimeProjection, projectionOf, reduceRuntimeProjection } from './runtime-projection'
import type {
  ChatClientFrame,
  RuntimeDelta,
  RuntimeDeltaFrame,
  RuntimeFrame,
  RuntimeProjection,
  RuntimeSnapshotFrame,
  RunView,
} from '../types'

export interface RuntimeProjectionChange {
  previous: RuntimeProjection
  current: RuntimeProjection
  /** The frame that caused the change: a snapshot, or the newest of the deltas that were applied together. */
  event: RuntimeSnapshotFrame | RuntimeDeltaFrame
  /** The change comes from a snapshot after the first history load, so events may have been missed. */
  reconnected?: boolean
}

export interface RuntimeClientOptions {
  send: (frame: ChatClientFrame) => void
  onProjection: (sessionId: string, change: RuntimeProjectionChange) => void
  scheduleFrame?: (callback: () => void) => void
}

export interface RuntimeClient {
  subscribe: (sessionId: string) => void
  unsubscribe: (sessionId: string) => void
  /** Asks for the present state of a subscribed session. */
  refresh: (sessionId: string) => void
  handleEvent: (frame: RuntimeFrame) => void
  onConnected: () => void
  onDisconnected: () => void
  /** The last reported state, without the deltas that wait for the next report. */
  projection: (sessionId: string) => RuntimeProjection | undefined
  reset: () => void
}

/** Deltas that were applied and not reported yet. */
interface DeltaBatch {
  base: RuntimeProjection
  run: RunView | null
  event: RuntimeDeltaFrame
}

const FRAME_MS = 16
const LONGEST_FRAME_MS = 250

export function defaultScheduleFrame(callback: () => void) {
  if (typeof requestAnimationFrame !== 'function') {
    setTimeout(callback, FRAME_MS)
    return
  }
  // A hidden window draws no frames, but the runs it follows go on: the timer reports them.
  const runOnce = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    callback()
  }
  const frame = requestAnimationFrame(runOnce)
  const timer = setTimeout(runOnce, LONGEST_FRAME_MS)
}

/** Whether the delta brings user turns. They are shown at once, since their author is looking for them. */
function bringsUserInputs({ current_run_view: run, ...delta }: RuntimeDelta): boolean {
  return Boolean(
    run?.request_user_turn ||
    run?.user_turns?.length ||
    run?.steer_turns?.length ||
    delta.user_turn_upserts?.length ||
    delta.steer_turn_upserts?.length,
  )
}

export function createRuntimeClient({
  send,
  onProjection,
  scheduleFrame = defaultScheduleFrame,
}: RuntimeClientOptions): RuntimeClient {
  const subscriptions = new Set<string>()
  const awaitingSnapshots = new Set<string>()
  const projections = new Map<string, RuntimeProjection>()
  const pendingDeltaBatches = new Map<string, DeltaBatch>()
  let isFlushScheduled = false
  let connected = false

  function transmit(frame: ChatClientFrame) {
    if (!connected) return
    try {
      send(frame)
    } catch {
      // An unsent frame is no loss: every session is subscribed again when the socket opens.
    }
  }

  function requestSnapshot(sessionId: string) {
    awaitingSnapshots.add(sessionId)
    const { epoch, seq } = projections.get(sessionId) ?? createEmptyRuntimeProjection()
    transmit({
      type: 'runtime_subscribe',
      session_id: sessionId,
      ...(epoch && { cursor: { epoch, seq } }),
    })
  }

  function recoverFromSnapshot(sessionId: string) {
    if (awaitingSnapshots.has(sessionId)) return
    pendingDeltaBatches.delete(sessionId)
    requestSnapshot(sessionId)
  }

  function report(sessionId: string, change: RuntimeProjectionChange) {
    projections.set(sessionId, change.current)
    onProjection(sessionId, change)
  }

  function takeSnapshot(sessionId: string, frame: RuntimeSnapshotFrame) {
    const previous = projections.get(sessionId) ?? createEmptyRuntimeProjection(sessionId)
    const newestSeq = pendingDeltaBatches.get(sessionId)?.event.seq ?? previous.seq
    const isAwaited = awaitingSnapshots.delete(sessionId)
    if (!isAwaited && frame.epoch === previous.epoch && frame.seq <= newestSeq) return
    pendingDeltaBatches.delete(sessionId)
    report(sessionId, { previous, current: reduceRuntimeProjection(previous, frame), event: frame })
  }

  function takeDelta(sessionId: string, frame: RuntimeDeltaFrame) {
    if (awaitingSnapshots.has(sessionId)) return
    const projection = projections.get(sessionId)
    if (!projection?.epoch || projection.epoch !== frame.epoch) return recoverFromSnapshot(sessionId)
    const batch = pendingDeltaBatches.get(sessionId)
    const newestSeq = batch?.event.seq ?? projection.seq
    if (frame.seq <= newestSeq) return
    if (frame.seq !== newestSeq + 1) return recoverFromSnapshot(sessionId)

    const run = applyRunPatch(batch ? batch.run : projection.currentRunView, frame.delta)
    pendingDeltaBatches.set(sessionId, { base: batch?.base ?? projection, run, event: frame })
    if (bringsUserInputs(frame.delta)) deliver(sessionId)
    else scheduleFlush()
  }

  function deliver(sessionId: string) {
    const batch = pendingDeltaBatches.get(sessionId)
    pendingDeltaBatches.delete(sessionId)
    if (!batch || !subscriptions.has(sessionId)) return
    const { base: previous, run, event } = batch
    const current = projectionOf({ ...previous, sessionId, epoch: event.epoch, seq: event.seq }, run)
    report(sessionId, { previous, current, event })
  }

  function scheduleFlush() {
    if (isFlushScheduled) return
    isFlushScheduled = true
    scheduleFrame(() => {
      isFlushScheduled = false
      for (const sessionId of pendingDeltaBatches.keys()) {
        try {
          deliver(sessionId)
        } catch (error) {
          // One session's trouble must not hold up the others.
          console.error('Failed to show the run of a session:', error)
        }
      }
    })
  }

  return {
    subscribe(sessionId) {
      if (!sessionId || subscriptions.has(sessionId)) return
      subscriptions.add(sessionId)
      requestSnapshot(sessionId)
    },
    unsubscribe(sessionId) {
      if (!subscriptions.delete(sessionId)) return
      awaitingSnapshots.delete(sessionId)
      pendingDeltaBatches.delete(sessionId)
      const projection = projections.get(sessionId)
      // Keep the session's epoch and number, so that a later subscription can name them.
      if (projection?.currentRunView) projections.set(sessionId, projectionOf(projection, null))
      transmit({ type: 'runtime_unsubscribe', session_id: sessionId })
    },
    refresh(sessionId) {
      if (subscriptions.has(sessionId)) recoverFromSnapshot(sessionId)
    },
    handleEvent(frame) {
      const id = frame.session_id
      if (!subscriptions.has(id)) return
      if (frame.type === 'runtime_snapshot') takeSnapshot(id, frame)
      else if (frame.type === 'runtime_delta') takeDelta(id, frame)
      else recoverFromSnapshot(id)
    },
    onConnected() {
      connected = true
      for (const id of subscriptions) requestSnapshot(id)
    },
    onDisconnected() {
      connected = false
    },
    projection: (sessionId) => projections.get(sessionId),
    reset() {
      subscriptions.clear()
      awaitingSnapshots.clear()
      projections.clear()
      pendingDeltaBatches.clear()
      isFlushScheduled = false
      connected = false
    },
  }
}
