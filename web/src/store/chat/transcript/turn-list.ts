import { shallowReactive, toRaw } from 'vue'
import type { ChatMessage } from '../types'

/** The turns of a transcript, in the order in which they are shown. */
export interface TurnList {
  readonly turns: readonly ChatMessage[]
  /** Rises with each change of the list, but not with a change within a turn. */
  revision: () => number
  /** Replaces all turns in one step, so that no view ever sees half of a page. */
  show: (next: readonly ChatMessage[]) => void
}

export function createTurnList(): TurnList {
  const turns = shallowReactive<ChatMessage[]>([])
  let revision = 0

  function show(next: readonly ChatMessage[]) {
    const shown = toRaw(turns)
    let start = 0
    while (start < shown.length && shown[start] === next[start]) start++
    let end = 0
    while (
      end < shown.length - start &&
      end < next.length - start &&
      shown.at(-1 - end) === next.at(-1 - end)
    ) {
      end++
    }
    if (start === shown.length && start === next.length) return
    revision++
    turns.splice(start, shown.length - start - end, ...next.slice(start, next.length - end))
  }

  return { turns, revision: () => revision, show }
}
