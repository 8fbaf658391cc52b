import type { IRange } from 'monaco-editor/editor'
import { linesDiffComputers } from 'monaco-editor/editor/common/diff/linesDiffComputers.js'

const OPTIONS = { ignoreTrimWhitespace: false, maxComputationTimeMs: 100, computeMoves: false }

/** Where two texts differ, by letters: each place in the former text, and in the next one. */
export function findChanges(former: string[], next: string[]): { from: IRange; to: IRange }[] {
  const shorter = Math.min(former.length, next.length)
  let head = 0
  while (head < shorter && former[head] === next[head]) head += 1
  let tail = 0
  while (tail < shorter - head && former.at(-1 - tail) === next.at(-1 - tail)) tail += 1

  // To compare all of a long log would take seconds. One equal line at each end leads the comparison to the right place.
  const start = Math.max(0, head - 1)
  const between = (lines: string[]) => lines.slice(start, lines.length - Math.max(0, tail - 1))
  const inWhole = (range: IRange) => ({
    ...range,
    startLineNumber: range.startLineNumber + start,
    endLineNumber: range.endLineNumber + start,
  })
  return linesDiffComputers
    .getDefault()
    .computeDiff(between(former), between(next), OPTIONS)
    .changes.flatMap(({ innerChanges }) => innerChanges)
    .map(({ originalRange, modifiedRange }) => ({ from: inWhole(originalRange), to: inWhole(modifiedRange) }))
}
