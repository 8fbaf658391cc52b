import { type Edit, isSetting, WORD } from './rebase-edits'
import { placeEdits, readLine } from './text-changes'

/** For each letter of a text 1 where one's own steps have written it, and 0 where others have. */
export function markOwn(steps: Edit[][], { length }: { length: number }) {
  const edits = steps.flat()
  const most = edits.reduce((sum, { text }) => sum + text.length, length)
  const own = new Uint8Array(most + 1)
  for (const { at, gone, text } of edits)
    own.copyWithin(at + gone.length, at + text.length).fill(1, at, at + gone.length)
  // The last run of one's own ends there, too.
  own[length] = 0
  return own.subarray(0, length + 1)
}

export const isOwn = (own: Uint8Array, start: number, end = start + 1) => own.subarray(start, end).includes(1)

/** Where one's own letters around a place begin and end. */
const findRun = (own: Uint8Array, place: number) =>
  [own.subarray(0, place).lastIndexOf(0) + 1, own.indexOf(0, place)] as const

/**
 * Lines of others that could lie within one's own or beside them lie beside them. Those between one's own begin as these
 * do, with the line ends before or behind them.
 */
function placeBeside(own: Uint8Array, whole: string, outside: Edit[]) {
  const countBlanks = (place: number) => place - whole.slice(0, place).trimEnd().length
  return placeEdits(outside, whole, ({ at, gone, text }, by) => {
    const [start, end] = [at + by, at + by + gone.length]
    // What a formatter takes from an indent is what one has added to it.
    if (/^[^\S\n]+$/.test(gone)) return Number(!isOwn(own, start) || !isOwn(own, end - 1))
    if (gone) return Number(gone.includes('\n') && isOwn(own, start) !== isOwn(own, end - 1))
    if (!isOwn(own, start - 1) || !isOwn(own, start)) return 0
    if (/\S/.test(by < 0 ? text.slice(by) : text.slice(0, by))) return Infinity
    // An indent stays whole.
    if (/^[^\S\n]{2}/.test(whole.slice(start - 1, start + 1))) return Infinity
    const [first, last] = findRun(own, start)
    // Typed over others, one's own may begin and end within a line.
    return 1 + Math.abs(countBlanks(start) - (/\s/.test(whole[last - 1]!) ? countBlanks(first) : 0))
  })
}

/** The little that others have changed within a line of one's own goes with it. A sentence that they have added stays. */
function findInside(own: Uint8Array, whole: string, outside: Edit[]) {
  const isOwnWord = (place: number) => isOwn(own, place) && whole[place] !== '\n'
  return outside.map((edit) => {
    const [start, end] = [edit.at, edit.at + edit.gone.length]
    const lineStart = whole.slice(0, start).lastIndexOf('\n') + 1
    const line = readLine(whole, lineStart)
    const isOwnLine =
      isOwnWord(lineStart + line.search(/\S/)) && isOwnWord(lineStart + line.trimEnd().length - 1)
    const isLittle =
      !/\n|[.!?](\s|$)/.test(edit.text) &&
      !edit.gone.includes('\n') &&
      edit.gone.trim() !== line.trim() &&
      edit.text.split(WORD).length < 10
    const isCorrected = !!edit.gone && !own.subarray(start, end).includes(0)
    const isBetween = isOwnWord(start - 1) && isOwnWord(end)
    return { ...edit, isInside: isLittle && (isOwnLine || isCorrected || isBetween) }
  })
}

/** The places of the letters that a pattern finds in a part of a text. */
function findPlaces(text: string, start: number, end: number, pattern: RegExp) {
  const found = pattern.exec(text.slice(start, end))
  return Array.from(found?.[0] ?? '', (_, index) => start + found!.index + index)
}

/** What others have written stays in lines of its own, also where the line ends around it are one's own. */
function keepLines(own: Uint8Array, whole: string, outside: Edit[]) {
  const written = outside.filter((edit) => edit.text && !isSetting(edit))
  const lineEnds = written.flatMap(({ at, gone, text }, index) => {
    const [last, next] = [written[index - 1], written[index + 1]]
    const lastEnd = last ? last.at + last.gone.length : 0
    const start = Math.max(lastEnd, findRun(own, at)[0])
    const end = Math.min(next?.at ?? Infinity, findRun(own, at + gone.length)[1])
    const [above, below] = [whole.slice(start, at), whole.slice(at + gone.length, end)]
    const [startsLine, endsLine] = [/^[,;)]*\n/.test(text), /\n\s*$/.test(text)]
    const isInLine =
      (!startsLine && /[\p{L}\p{N}].*$/u.test(above)) || (!endsLine && /^.*[\p{L}\p{N}]/u.test(below))
    const before = last && start === lastEnd ? last.text : whole.slice(0, start)
    const behind = next?.at === end ? '' : whole.slice(end)
    const hasStart = startsLine || (!isInLine && /(^|\n)[^\S\n]*$/.test(before))
    const hasEnd = endsLine || (!isInLine && /^(\n|$)/.test(behind))
    return [
      ...(hasStart ? [] : findPlaces(whole, start, at, /\s*\n[^\S\n]*(?=.*$)/)),
      ...(hasEnd ? [] : findPlaces(whole, at + gone.length, end, /\n\s*/)),
    ]
  })
  const isThere = (place: number) => !outside.some(({ at, gone }) => at <= place && at + gone.length > place)
  const kept = [...new Set(lineEnds)]
    .filter(isThere)
    .map((at) => ({ at, gone: whole[at]!, text: whole[at]! }))
  return [...outside, ...kept].sort((one, other) => one.at - other.at)
}

/** What others have changed in a text, as it is best told apart from what one's own steps have written. */
export function besideOwn(own: Uint8Array, whole: string, outside: Edit[]) {
  const placed = placeBeside(own, whole, outside)
  return keepLines(own, whole, findInside(own, whole, placed))
}
