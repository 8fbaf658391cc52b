import type { IPosition, IRange } from 'monaco-editor/editor'
import { linesDiffComputers } from 'monaco-editor/editor/common/diff/linesDiffComputers.js'

const OPTIONS = { ignoreTrimWhitespace: false, maxComputationTimeMs: 300, computeMoves: false }

/** Where two texts differ: by letters, or by whole lines once the time for a comparison is up. */
export function findChanges(former: string[], next: string[]) {
  const shorter = Math.min(former.length, next.length)
  let head = 0
  while (head < shorter && former[head] === next[head]) head += 1
  let tail = 0
  while (tail < shorter - head && former.at(-1 - tail) === next.at(-1 - tail)) tail += 1

  // To compare all of a long log would take seconds. One equal line at each end leads the comparison to the right place.
  const start = Math.max(0, head - 1)
  const between = (lines: string[]) => lines.slice(start, lines.length - Math.max(0, tail - 1))
  return linesDiffComputers
    .getDefault()
    .computeDiff(between(former), between(next), OPTIONS)
    .changes.flatMap(({ innerChanges }) => innerChanges)
    .map(({ originalRange, modifiedRange }) => ({
      from: originalRange.delta(start),
      to: modifiedRange.delta(start),
    }))
}

/** Where a place of the former text is in the next one. */
export function follow(
  { lineNumber, column }: IPosition,
  former: string[],
  next: string[],
  changes: { from: IRange; to: IRange }[],
): IPosition {
  // What is put in right at the place comes behind it. But the start of a line goes along below new lines.
  const end = column === 1 && lineNumber > 1 ? 2 : column
  const change = changes.findLast(
    ({ from }) => (lineNumber - from.startLineNumber || end - from.startColumn) > 0,
  )
  if (!change) return { lineNumber, column }
  const { from, to } = change
  const lines = lineNumber - from.endLineNumber
  if (lines > 0) return { lineNumber: to.endLineNumber + lines, column }
  if (lines === 0 && column >= from.endColumn)
    return { lineNumber: to.endLineNumber, column: to.endColumn + column - from.endColumn }

  // Within a change, the line with the same number is taken, and in it the same column or the same distance from the end.
  const line = Math.min(to.startLineNumber + lineNumber - from.startLineNumber, to.endLineNumber)
  const [was, is] = [former[lineNumber - 1]!, next[line - 1]!]
  const isSameBefore = is.startsWith(was.slice(0, column - 1))
  return { lineNumber: line, column: isSameBefore ? column : Math.max(1, is.length - was.length + column) }
}
