import { type Edit, isSetting, rebase, WORD } from './rebase-edits'
import { findWords, isCorrected, placeEdits, readLine } from './text-changes'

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
export function placeBeside(own: Uint8Array, whole: string, outside: Edit[]) {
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

/** It counts as one word. */
const ADDRESS = /\S*(:\/\/|@)\S*/g

/** Whether others have added a sentence. What goes on in small letters is none, and no corrected word. */
function isSentence({ gone, text }: Edit) {
  const was = findWords(gone)
  const hasCome = findWords(text).some((word) => !was.some((one) => isCorrected(one, word)))
  return hasCome && /^(?!\s*[\p{Ll}\p{N},;:]).*\p{L}[.!?](\s|$)/u.test(text)
}

/** A line as others have left it, where they have changed something in it. */
interface Line {
  edits: Edit[]
  /** The places of what is left of one's own. */
  own: number[]
  /** How many letters and figures of others stood there before, and how many are one's own. */
  former: number
  mine: number
  /** The words that have come, and how many letters have made way for them. */
  words: string[]
  lost: number
}

/** The first and the last line of what others have written may belong to lines of one's own. */
function splitLines({ at, gone, text }: Edit): Edit[] {
  const [first] = /^.*/.exec(text)!
  const [last] = first === text ? [''] : /.*$/.exec(text)!
  const end = at + gone.length
  const between = text.slice(first.length, text.length - last.length)
  // What has gone has made way for the words that came.
  const isForLast = !first && last
  return [
    { at, gone: isForLast ? '' : gone, text: first },
    { at: isForLast ? at : end, gone: '', text: between },
    { at: isForLast ? at : end, gone: isForLast ? gone : '', text: last },
  ].filter(({ gone, text }) => gone || text)
}

function readLines(own: Uint8Array, whole: string, outside: Edit[]) {
  const lines: Line[] = []
  const begin = () => lines.push({ edits: [], own: [], former: 0, mine: 0, words: [], lost: 0 })
  const read = (start: number, end: number) => {
    const line = lines.at(-1)!
    for (let place = start; place < end; place++) {
      const isMine = isOwn(own, place)
      if (isMine) line.own.push(place)
      if (WORD.test(whole[place]!)) line[isMine ? 'mine' : 'former'] += 1
    }
  }
  let from = 0
  for (const edit of [...outside, { at: whole.length, gone: '', text: '' }]) {
    const { at, gone, text } = edit
    const between = whole.slice(from, at)
    if (lines.length > 0) read(from, from + readLine(between, 0).length)
    if (lines.length === 0 || between.includes('\n')) {
      begin()
      read(from + between.lastIndexOf('\n') + 1, at)
    }
    const was = findWords(gone)
    for (const [index, part] of text.split('\n').entries()) {
      if (index > 0) begin()
      const line = lines.at(-1)!
      line.edits.push(edit)
      const words = findWords(part.replace(ADDRESS, 'at'))
      const corrected = words.filter((word) => was.some((one) => isCorrected(one, word)))
      line.mine += corrected.join('').length
      line.words.push(...words.filter((word) => !corrected.includes(word) && !line.words.includes(word)))
      line.lost += was.filter((one) => !words.some((word) => isCorrected(one, word))).join('').length
    }
    from = at + gone.length
  }
  return lines
}

/**
 * A line of one's own that others have written anew is theirs. The little that they have changed in another one goes with
 * it, but a sentence that they have added stays.
 */
function assignLines(own: Uint8Array, whole: string, lines: Line[]) {
  const isReplaced = ({ at, gone }: Edit) => WORD.test(gone) && isOwn(own, at, at + gone.length)
  return lines.flatMap(({ edits, own: places, former, mine, words, lost }) => {
    const signs = places.filter((place) => /\S/.test(whole[place]!))
    const isAmong = ({ at, gone, text }: Edit) =>
      WORD.test(text) && signs[0]! < at && signs.at(-1)! >= at + gone.length
    const isSplit = edits.some(isAmong)
    const isRenamed = edits.every((edit) =>
      [edit.gone, edit.text].every((text) => findWords(text).length < 2),
    )
    const first = edits[0]?.at ?? 0
    const isLittle =
      isRenamed ||
      /[.!?] /.test(whole.slice(signs[0] ?? first, first)) ||
      words.length < 2 ||
      (words.length < 5 && lost <= mine) ||
      words.join('').length <= (lost ? mine : 2 * mine)
    const isGoneOn = first > signs[0]! && !edits.some(isSentence)
    if (!former && !isLittle && (isSplit || isGoneOn || edits.some(isReplaced))) {
      for (const edit of edits) edit.isNeeded = true
      return places
    }
    const isOwnLine = !former && signs.length > 0
    for (const edit of edits) {
      const { at, gone, text } = edit
      const isCorrected = !!gone && !own.subarray(at, at + gone.length).includes(0)
      const isBetween = isOwn(own, at - 1) && isOwn(own, at + gone.length) && mine > 0
      // A comma goes on with one's own words at the end of a line.
      const isLast = (whole[at + gone.length] ?? '\n') === '\n'
      const isAdded = isLast && mine > 0 && isOwn(own, at - 1) && /^[^\s\p{L}\p{N}]/u.test(text)
      const isMine = isLittle && (isOwnLine || isCorrected || isBetween || isAdded)
      const isFirst = edit === edits[0] && !(signs[0]! < at)
      if (!gone && WORD.test(text)) edit.isAhead = isFirst || /^\S.*\s$/.test(text)
      edit.isInside = isMine && !text.includes('\n') && !isSentence(edit)
    }
    return []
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
  if (/^\S.* $/.test(text) && isAt(at - 1, / /) && isAt(at - 2, /[^\s.!?]/) && isOwn(own, at - 2))
    return { ...edit, at: at - 1, text: ` ${text.slice(0, -1)}` }
  if (/^ .*\S$/.test(text) && isAt(at - 1, /[.!?]/) && isAt(at, / /) && isOwn(own, at))
    return { ...edit, at: at + 1, text: `${text.slice(1)} ` }
  return edit
}

/** What others have changed in a text, as it is best told apart from what one's own steps have written. */
export function besideOwn(own: Uint8Array, whole: string, outside: Edit[]) {
  const parts = placeBeside(own, whole, outside)
    .flatMap(splitLines)
    .map((edit) => putBesideWord(own, whole, edit))
  const kept = assignLines(own, whole, readLines(own, whole, parts))
  return keepLines(own, whole, rebase(parts, [], true), kept)
}
