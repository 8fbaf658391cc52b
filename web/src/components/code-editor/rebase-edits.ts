import { stringDiff } from 'monaco-editor/base/common/diff/diff.js'

/** One edit of a text: at `at`, `gone` goes and `text` comes. Several are in order, and all count from the same text. */
export interface Edit {
  at: number
  gone: string
  text: string
}

const WORD = /([\p{L}\p{N}]+)/u

/** A formatter keeps the words, so they stay whose they are: its edit without them. */
export function leaveWords({ at, gone, text }: Edit): Edit[] {
  const [was, is] = [gone.split(WORD), text.split(WORD)]
  if (was.length !== is.length || was.some((piece, index) => index % 2 && piece !== is[index]))
    return [{ at, gone, text }]
  let end = at
  return was.flatMap((piece, index) => {
    const start = end
    end += piece.length
    return stringDiff(piece, is[index]!, false).map((change) => ({
      at: start + change.originalStart,
      gone: piece.slice(change.originalStart, change.originalStart + change.originalLength),
      text: is[index]!.slice(change.modifiedStart, change.modifiedStart + change.modifiedLength),
    }))
  })
}

/** Where a place is once the edits are made; `isBehind` says whether it lies behind what comes right there. */
function placeAfter(place: number, edits: readonly Edit[], isBehind: boolean) {
  let shift = 0
  for (const { at, gone, text } of edits) {
    if (at > place || (at === place && !isBehind)) break
    shift += text.length - Math.min(gone.length, place - at)
  }
  return place + shift
}

function add(edits: Edit[], { at, gone, text }: Edit) {
  const last = edits.at(-1)
  if (last && last.at + last.gone.length === at) {
    last.gone += gone
    last.text += text
  } else if (gone || text) edits.push({ at, gone, text })
}

/**
 * What is left to do of some edits in a text in which `others` were made first. Nothing that they wrote goes. Where both
 * write at one place, `isFirst` says whose text comes first, and has to differ between the two.
 */
export function rebase(edits: readonly Edit[], others: readonly Edit[], isFirst: boolean): Edit[] {
  const rebased: Edit[] = []
  for (const { at, gone, text } of edits) {
    add(rebased, { at: placeAfter(at, others, !isFirst), gone: '', text })
    const end = at + gone.length
    let start = at
    const removeUpTo = (stop: number) => {
      if (stop <= start) return
      add(rebased, { at: placeAfter(start, others, true), gone: gone.slice(start - at, stop - at), text: '' })
    }
    for (const other of others) {
      if (other.at >= end) break
      removeUpTo(other.at)
      start = Math.max(start, other.at + other.gone.length)
    }
    removeUpTo(end)
  }
  return rebased
}
