import type { Ref } from 'vue'
import { notBuiltYet } from './not-built-yet'

/** Wraps a send that carries the model and effort, so that no save runs ahead of it. */
export interface PairSend {
  begin: () => void
  finish: (confirmed: boolean) => void
  release: () => void
}

/** Keeps reads, saves and sends of a view's model and effort from overwriting each other. */
export interface ComposerPairSync {
  readonly refreshing: Readonly<Ref<boolean>>
  refresh: <Saved>(load: () => Promise<Saved>, apply: (saved: Saved) => void) => Promise<void>
  write: <Saved>(
    load: () => Promise<Saved>,
    save: (current: Saved) => Promise<Saved>,
    apply: (saved: Saved) => void,
    onError?: (failure: unknown) => void,
  ) => Promise<void>
  dropUnsavedChoice: () => void
  holdReads: () => () => void
  invalidate: () => void
  prepareSend: () => PairSend
  beginSend: () => (confirmed: boolean) => void
}

export function createComposerPairSync(): ComposerPairSync {
  return notBuiltYet('createComposerPairSync')
}
