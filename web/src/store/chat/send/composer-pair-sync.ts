import { type Ref, ref } from 'vue'
import { createGeneration } from '@/utils/generation'

/**
 * A send that carries model and effort, which the server stores as the session's preference. Once prepared, it holds
 * back reads and later saves; once begun, it replaces the save that was running.
 */
export interface PairSend {
  begin: () => void
  /** `confirmed`: the server has stored the choice that was sent, so it no longer counts as unsaved. */
  finish: (confirmed: boolean) => void
  release: () => void
}

/**
 * Keeps reads, saves and sends of a view's model and effort from overwriting each other. What the user chose stays on
 * screen until the server holds it.
 */
export interface ComposerPairSync {
  readonly refreshing: Readonly<Ref<boolean>>
  /** Shows what the server holds, unless something newer is on its way there. A failed read changes nothing. */
  refresh: <Saved>(load: () => Promise<Saved>, apply: (saved: Saved) => void) => Promise<void>
  /** Saves after all earlier saves and sends, on top of the record as it is then. */
  write: <Saved>(
    load: () => Promise<Saved>,
    save: (current: Saved) => Promise<Saved>,
    apply: (saved: Saved) => void,
    onError?: (failure: unknown) => void,
  ) => Promise<void>
  dropUnsavedChoice: () => void
  /** Refuses reads until the returned function is called. */
  holdReads: () => () => void
  /** Starts over: a save that is under way no longer counts. */
  invalidate: () => void
  prepareSend: () => PairSend
}

export function createComposerPairSync(): ComposerPairSync {
  const refreshing = ref(false)
  /** The newest save, send or reset; the steps that an older one has left are dropped. */
  const operations = createGeneration()
  const reads = createGeneration()
  /** Saves that wait or run, and sends that have begun. */
  let pending = 0
  let isUnsaved = false
  let holds = 0
  const takenHolds = createGeneration()
  let lastSave = Promise.resolve()
  let sendsReleased = Promise.resolve()

  const refusesReads = () => pending > 0 || isUnsaved || holds > 0

  async function refresh<Saved>(load: () => Promise<Saved>, apply: (saved: Saved) => void) {
    if (refusesReads()) return
    const isNewestRead = reads.supersede()
    const checks = [isNewestRead, operations.begin(), takenHolds.begin()]
    let saved: Saved
    refreshing.value = true
    try {
      saved = await load()
    } catch {
      return
    } finally {
      if (isNewestRead()) refreshing.value = false
    }
    if (checks.every((isCurrent) => isCurrent()) && !refusesReads()) apply(saved)
  }

  function write<Saved>(
    load: () => Promise<Saved>,
    save: (current: Saved) => Promise<Saved>,
    apply: (saved: Saved) => void,
    onError?: (failure: unknown) => void,
  ) {
    const isNewest = operations.supersede()
    const earlierSends = sendsReleased
    pending++

    async function saveUnlessOvertaken() {
      await earlierSends
      if (!isNewest()) return
      const current = await load()
      if (!isNewest()) return
      const saved = await save(current)
      if (!isNewest()) return
      apply(saved)
      isUnsaved = false
    }
    const done = lastSave.then(saveUnlessOvertaken).then(
      () => {
        pending--
      },
      (failure: unknown) => {
        pending--
        // The newer operation decides what is shown, and whether that is saved.
        if (!isNewest()) return
        isUnsaved = true
        onError?.(failure)
      },
    )
    lastSave = done.catch(() => {})
    return done
  }

  function holdReads() {
    let isHeld = true
    holds++
    takenHolds.advance()
    return () => {
      if (isHeld) holds--
      isHeld = false
    }
  }

  function prepareSend(): PairSend {
    const isChoiceUnchanged = operations.begin()
    const releaseReads = holdReads()
    let state: 'prepared' | 'begun' | 'finished' = 'prepared'
    let isNewest = () => false
    let releaseSaves = () => {}
    const released = new Promise<void>((resolve) => {
      releaseSaves = resolve
    })
    sendsReleased = sendsReleased.then(() => released)

    return {
      begin() {
        if (state !== 'prepared') return
        state = 'begun'
        pending++
        // If the user has chosen anew since, the send carries the older choice, and confirms nothing.
        if (isChoiceUnchanged()) isNewest = operations.supersede()
      },
      finish(confirmed) {
        if (state === 'begun') pending--
        state = 'finished'
        if (confirmed && isNewest()) isUnsaved = false
        releaseSaves()
      },
      release() {
        releaseReads()
        releaseSaves()
      },
    }
  }

  return {
    refreshing,
    refresh,
    write,
    dropUnsavedChoice() {
      isUnsaved = false
    },
    holdReads,
    invalidate() {
      operations.advance()
      isUnsaved = false
    },
    prepareSend,
  }
}
