import { notBuiltYet } from './not-built-yet'
import type {
  ChatClientFrame,
  RuntimeDeltaFrame,
  RuntimeFrame,
  RuntimeProjection,
  RuntimeSnapshotFrame,
} from './types'

export interface RuntimeProjectionChange {
  previous: RuntimeProjection
  current: RuntimeProjection
  /** What brought it: the snapshot, or the newest of the deltas that were taken together. */
  event: RuntimeSnapshotFrame | RuntimeDeltaFrame
  /** A snapshot after the first history load: events may have been missed. Added by the realtime controller. */
  reconnected?: boolean
}

export interface RuntimeClientOptions {
  send: (frame: ChatClientFrame) => void
  onProjection: (sessionId: string, change: RuntimeProjectionChange) => void
  scheduleFrame?: (callback: () => void) => void
}

/** Follows the live run of every subscribed session. */
export interface RuntimeClient {
  subscribe: (sessionId: string) => void
  unsubscribe: (sessionId: string) => void
  handleEvent: (frame: RuntimeFrame) => void
  onConnected: () => void
  onDisconnected: () => void
  projection: (sessionId: string) => RuntimeProjection | undefined
  reset: () => void
}

export function createRuntimeClient(options: RuntimeClientOptions): RuntimeClient {
  return notBuiltYet('createRuntimeClient', options)
}
