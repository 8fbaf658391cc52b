import { isOwn } from './own-letters'
import { type Edit, isSetting, rebase, WORD } from './rebase-edits'
import { assignLines, splitLines } from './line-owners'
import { placeEdits } from './text-changes'

/** Where one's own letters around a place begin and end. */
const findRun = (own: Uint8Array, place: number) =>
  [own.subarray(0, place).lastIndexOf(0) + 1, own.indexOf(0, place)] as const

/**
 * Lines of others that could lie within one's own or beside them lie beside them. Those between one's own begin as these
 * do, with the line ends before or behind them.
 */
export function placeBeside(own: Uint8Array, whole: string, outside: Edit[]) {
  const countBlanks = (place: number) => place - whole.slice(0, place).trimEnd().length
  return placeEdits(outside, whole, ({ at, gone, text }, by) => {
    const [start, end] = [at + by, at + by + gone.length]
    // What a formatter takes from an indent is what one has added to it.
    if (/^[^\S\n]+$/.test(gone)) return Number(!isOwn(own, start) || !isOwn(own, end - 1))
    if (gone) return Number(gone.includes('\n') && isOwn(own, start) !== isOwn(own, end - 1))
    if (!isOwn(own, start - 1) || !isOwn(own, start)) return 0
    if (/[^\s,]/.test(by < 0 ? text.slice(by) : text.slice(0, by))) return Infinity
    // An indent stays whole.
    if (/^[^\S\n]{2}/.test(whole.slice(start - 1, start + 1))) return Infinity
    const [first, last] = findRun(own, start)
    if (whole[first] === ',') return whole[start] === ',' ? 1 : 2
    // Typed over others, one's own may begin and end within a line.
    return 1 + Math.abs(countBlanks(start) - (/\s/.test(whole[last - 1]!) ? countBlanks(first) : 0))
  })
}

/** The places of the letters that a pattern finds in a part of a text. */
function findPlaces(text: string, start: number, end: number, pattern: RegExp) {
  const found = pattern.exec(text.slice(start, end))
  return Array.from(found?.[0] ?? '', (_, index) => start + found!.index + index)
}

/** What others have written stays in lines of its own, also where the line ends around it are one's own. */
function keepLines(own: Uint8Array, whole: string, outside: Edit[], places: number[]) {
  const written = outside.filter((edit) => edit.text && !isSetting(edit))
  const lineEnds = written.flatMap(({ at, gone, text, isNeeded }, index) => {
    const [last, next] = [written[index - 1], written[index + 1]]
    const lastEnd = last ? last.at + last.gone.length : 0
    const start = Math.max(lastEnd, findRun(own, at)[0])
    const end = Math.min(next?.at ?? Infinity, findRun(own, at + gone.length)[1])
    const [above, below] = [whole.slice(start, at), whole.slice(at + gone.length, end)]
    const [startsLine, endsLine] = [/^[,;)]*\n/.test(text), /\n\s*$/.test(text)]
    const isInLine =
      !isNeeded &&
      ((!startsLine && /[\p{L}\p{N}].*$/u.test(above)) || (!endsLine && /^.*[\p{L}\p{N}]/u.test(below)))
    const before = last && start === lastEnd ? last.text : whole.slice(0, start)
    const behind = next?.at === end ? '' : whole.slice(end)
    const hasStart = startsLine || (!isInLine && /(^|\n)[^\S\n]*$/.test(before))
    const hasEnd = endsLine || (!isInLine && /^(\n|$)/.test(behind))
    return [
      ...(hasStart ? [] : findPlaces(whole, start, at, /(^,)?\s*\n[^\S\n]*(?=.*$)/)),
      ...(hasEnd ? [] : findPlaces(whole, at + gone.length, end, isInLine ? /\n\s*/ : /.*\n\s*/)),
    ]
  })
  const isThere = (place: number) => !outside.some(({ at, gone }) => at <= place && at + gone.length > place)
  const kept = [...new Set([...lineEnds, ...places])]
    .filter(isThere)
    .map((at) => ({ at, gone: whole[at]!, text: whole[at]!, isNeeded: true }))
  return rebase(
    [...outside, ...kept].sort((one, other) => one.at - other.at),
    [],
    true,
  )
}

/** Words belong to the one of one's own before them, with the blank between. At the start of a sentence, to the one behind. */
function putBesideWord(own: Uint8Array, whole: string, edit: Edit): Edit {
  const { at, gone, text } = edit
  const isAt = (place: number, pattern: RegExp) => pattern.test(whole[place] ?? ' ')
  if (gone || text.includes('\n')) return edit
  // A sentence ends with its sign.
  if (/^[.!?] .*[^.!?]$/.test(text) && whole[at] === text[0])
    return { ...edit, at: at + 1, text: text.slice(1) + text[0] }
  if (/^\S.* $/.test(text) && isAt(at - 1, / /) && isAt(at - 2, /[^\s,.!?]/) && isOwn(own, at - 2))
    return { ...edit, at: at - 1, text: ` ${text.slice(0, -1)}` }
  if (/^ .*[^\s.!?]$/.test(text) && isAt(at - 1, /[.!?]/) && isAt(at, / /) && isOwn(own, at))
    return { ...edit, at: at + 1, text: `${text.slice(1)} ` }
  return edit
}

/** A bracket that a formatter has closed goes, or stays, with the line in which it has opened it. */
function pairBrackets(edits: Edit[]) {
  const open: Edit[] = []
  for (const edit of edits) {
    for (const [sign] of edit.text.matchAll(/[()[\]{}]/g)) {
      const first = '([{'.includes(sign) ? void open.push(edit) : open.pop()
      if (!first || first.at === edit.at || edit.gone || WORD.test(edit.text)) continue
      for (const part of edits.filter(({ at, gone }) => at === edit.at && !gone)) {
        part.isInside = !!first.isInside
        part.isNeeded = !first.isInside
      }
    }
  }
}

/** What others have changed in a text, as it is best told apart from what one's own steps have written. */
export function besideOwn(own: Uint8Array, whole: string, outside: Edit[]) {
  const placed = placeBeside(own, whole, outside)
  // An entry behind one's own needs the comma that one has typed before that, a line that has joined one's own the line
  // end, and a word in place of one's own the blank.
  const needed = placed.flatMap(({ at, gone, text }) => {
    const [start, end] = findRun(own, at)
    const hasJoined = /^\s*\n\s*$/.test(gone) && !text.includes('\n') && whole[at + gone.length] !== '\n'
    const isEntry = text.startsWith(',\n') && WORD.test(text)
    const isWord = WORD.test(text) && start === at - 1 && gone.length === end - at
    const sign = isEntry ? ',' : hasJoined ? '\n' : isWord ? ' ' : ''
    return start < at && whole[start] === sign ? start : []
  })
  const parts = placed.flatMap(splitLines).map((edit) => putBesideWord(own, whole, edit))
  const kept = assignLines(own, whole, parts)
  pairBrackets(parts)
  return keepLines(own, whole, rebase(parts, [], true), [...kept, ...needed])
}
