import type { IPosition, IRange } from 'monaco-editor/editor'
import { linesDiffComputers } from 'monaco-editor/editor/common/diff/linesDiffComputers.js'

const OPTIONS = { ignoreTrimWhitespace: false, maxComputationTimeMs: 100, computeMoves: false }

/** A place in the former text, and what it has become in the next one. */
interface Change {
  from: IRange
  to: IRange
}

/** Where two texts differ, by letters. */
export function findChanges(former: string[], next: string[]): Change[] {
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
    .flatMap((change) => splitByLine(change, former, next))
}

/** When many lines differ, the time is up before they are compared by letters. So each line still keeps what it can. */
function splitByLine({ from, to }: Change, former: string[], next: string[]): Change[] {
  const lines = from.endLineNumber - from.startLineNumber
  if (to.endLineNumber - to.startLineNumber !== lines) return [{ from, to }]
  return Array.from({ length: lines + 1 }, (_, index) => {
    const [was, is] = [lineOf(from, former, index), lineOf(to, next, index)]
    const head = sharedStart(was.text, is.text)
    const tail = sharedEnd(was.text.slice(head), is.text.slice(head))
    return { from: within(was, head, tail), to: within(is, head, tail) }
  }).filter(({ from, to }) => from.startColumn < from.endColumn || to.startColumn < to.endColumn)
}

function lineOf(range: IRange, lines: string[], index: number) {
  const line = range.startLineNumber + index
  const start = index === 0 ? range.startColumn : 1
  const end = line === range.endLineNumber ? range.endColumn : undefined
  return { line, start, text: lines[line - 1]!.slice(start - 1, end && end - 1) }
}

const within = ({ line, start, text }: ReturnType<typeof lineOf>, head: number, tail: number): IRange => ({
  startLineNumber: line,
  startColumn: start + head,
  endLineNumber: line,
  endColumn: start + text.length - tail,
})

// Neither cuts an emoji in two.
function sharedStart(a: string, b: string) {
  let length = 0
  while (length < a.length && a[length] === b[length]) length += 1
  return /[\uD800-\uDBFF]/.test(a[length - 1] ?? '') ? length - 1 : length
}
function sharedEnd(a: string, b: string) {
  let length = 0
  while (length < Math.min(a.length, b.length) && a.at(-1 - length) === b.at(-1 - length)) length += 1
  return length > 0 && /[\uDC00-\uDFFF]/.test(a.at(-length)!) ? length - 1 : length
}

/** Where a place of the former text is in the next one. What is put in right there comes behind it if it `stays`. */
export function follow(place: IPosition, changes: Change[], stays: boolean): IPosition {
  const change = changes.findLast(({ from }) => {
    const isInsertion = from.startLineNumber === from.endLineNumber && from.startColumn === from.endColumn
    const distance = place.lineNumber - from.startLineNumber || place.column - from.startColumn
    return distance > 0 || (distance === 0 && isInsertion && !stays)
  })
  if (!change) return place
  const { from, to } = change
  const lines = place.lineNumber - from.endLineNumber
  if (lines > 0) return { lineNumber: to.endLineNumber + lines, column: place.column }
  const rest = lines < 0 ? 0 : Math.max(0, place.column - from.endColumn)
  return { lineNumber: to.endLineNumber, column: to.endColumn + rest }
}
