import type { Ref, ShallowRef } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type { ChatSelection, FsChangeEvent, UIMessage } from './types'

export type FsChangeBeaconDeps = Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>

/** Tells file views which paths of the bot's workspace its tool calls changed. */
export interface FsChangeBeacon {
  readonly fsChangedAt: Readonly<Ref<number>>
  /** `paths` is null when anything may have changed. */
  readonly lastFsChange: Readonly<ShallowRef<{ at: number; paths: ReadonlySet<string> | null } | null>>
  readonly lastFsEvents: Readonly<ShallowRef<ReadonlyMap<string, FsChangeEvent>>>
  bumpFsChangedAtIfFsMutation: (block: UIMessage) => void
  markFsChanged: (path?: string) => void
  affectsPath: (path: string) => boolean
  fsEventForPath: (path: string) => FsChangeEvent | undefined
  cancelPendingFsBump: () => void
  resetFsBeacon: () => void
  clearFsForBotSwitch: () => void
}

export function createFsChangeBeacon(deps: FsChangeBeaconDeps): FsChangeBeacon {
  return notBuiltYet('createFsChangeBeacon', deps)
}
