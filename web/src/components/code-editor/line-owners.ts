import { couldBe, findWords, isCorrected } from './alike-lines'
import { isOwn } from './own-letters'
import { applyEdits, type Edit, WORD } from './rebase-edits'
import { readLine } from './text-changes'

/** It counts as one word. */
const ADDRESS = /\S*(:\/\/|@)\S*/g

/** Whether others have added a sentence. What goes on in small letters is none, and no corrected word. */
function isSentence({ gone, text }: Edit) {
  const was = findWords(gone)
  const hasCome = findWords(text).some((word) => !was.some((one) => isCorrected(one, word)))
  return hasCome && /^(?!\s*[\p{Ll}\p{N},;:]).*\p{L}[.!?](\s|$)/u.test(text)
}

/** It stays as long as something of its sentence does. */
export const CLAUSE = /^[,;] \p{L}+ \p{L}/u

/** The text with each of its sentences on a line of its own. */
export const splitSentences = (text: string) => text.replace(/(?<=[.!?]) (?=\p{Lu})/gu, '\n')

/** A line or sentence as others have left it, where they have changed something in it. */
interface Line {
  edits: Edit[]
  /** The places of what is left of one's own. */
  own: number[]
  /** How many letters and figures of others stood there before, and how many are one's own. */
  former: number
  mine: number
  /** The words that have come, and how many letters have made way for them: infinitely many for what is no version of them. */
  words: string[]
  lost: number
  /** Whether others have begun it. */
  isNew: boolean
}

/** The first and the last line of what others have written may belong to lines of one's own. */
export function splitLines({ at, gone, text }: Edit): Edit[] {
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
  const next = splitSentences(applyEdits(whole, outside))
  const lines: Line[] = []
  const begin = (isNew: boolean) =>
    lines.push({
      edits: [],
      own: [],
      former: isNew ? lines.at(-1)!.former : 0,
      mine: 0,
      words: [],
      lost: 0,
      isNew,
    })
  const read = (start: number, end: number) => {
    const line = lines.at(-1)!
    for (let place = start; place < end; place++) {
      const isMine = isOwn(own, place)
      if (isMine) line.own.push(place)
      if (WORD.test(whole[place]!)) line[isMine ? 'mine' : 'former'] += 1
    }
  }
  let [from, place] = [0, 0]
  for (const edit of [...outside, { at: whole.length, gone: '', text: '' }]) {
    const { at, gone } = edit
    const between = next.slice(place, place + at - from)
    place += between.length + edit.text.length
    if (lines.length > 0) read(from, from + readLine(between, 0).length)
    if (lines.length === 0 || between.includes('\n')) {
      begin(false)
      read(from + between.lastIndexOf('\n') + 1, at)
    }
    const was = findWords(gone)
    const text = next.slice(place - edit.text.length, place)
    for (const [index, part] of text.split('\n').entries()) {
      // What stands behind a line end that has come still belongs to its former line.
      if (index > 0) begin(true)
      const line = lines.at(-1)!
      line.edits.push(edit)
      const words = findWords(part.replace(ADDRESS, 'at'))
      const corrected = words.filter((word) => was.some((one) => isCorrected(one, word)))
      line.mine += corrected.join('').length
      const isClause = CLAUSE.test(part)
      line.words.push(
        ...words.filter((word) => !isClause && !corrected.includes(word) && !line.words.includes(word)),
      )
      line.lost += was.filter((one) => !words.some((word) => isCorrected(one, word))).join('').length
      if (!couldBe(gone, text)) line.lost = Infinity
    }
    from = at + gone.length
  }
  return lines
}

const countLetters = (words: string[]) => words.join('').length

/** Whether others have changed so little in a line of one's own, or one with own words, that it goes with those. */
function isLittle({ edits, mine, words, lost, isNew }: Line) {
  const isRenamed = edits.every(
    ({ gone, text }) => Math.max(findWords(gone).length, findWords(text).length) < 2,
  )
  const isFew = words.length < 2 || (words.length < 5 && lost <= mine && !isNew)
  return lost < Infinity && (isRenamed || isFew || countLetters(words) <= (lost || isNew ? mine : 2 * mine))
}

/** Whether others have made a line of their own out of one's own, as they have put words behind or in place of those. */
function isMadeAnew({ edits, own }: Line, letters: Uint8Array, whole: string) {
  const first = own.find((place) => /\S/.test(whole[place]!))!
  return edits.some(({ at, gone, text }) => {
    const hasGoneOn = WORD.test(text) && at > first
    return hasGoneOn || (WORD.test(gone) && isOwn(letters, at, at + gone.length))
  })
}

/** Whether an edit lies within one's own words in a line of others. */
function isWithinOwn({ at, gone, text }: Edit, { mine }: Line, letters: Uint8Array, whole: string) {
  const end = at + gone.length
  if (gone && !letters.subarray(at, end).includes(0)) return true
  if (mine === 0 || !isOwn(letters, at - 1)) return false
  // A comma goes on with one's own words at the end of a line.
  return isOwn(letters, end) || ((whole[end] ?? '\n') === '\n' && /^[^\s\p{L}\p{N}]/u.test(text))
}

/**
 * Gives each line that has changed to one side. One's own that others have written anew is theirs: all its edits stay, and
 * the places of what is left of one's own in it are returned. The little that they have changed in another one goes with
 * it, but a sentence that they have added stays.
 */
export function assignLines(letters: Uint8Array, whole: string, outside: Edit[]) {
  return readLines(letters, whole, outside).flatMap((line) => {
    const { edits, own, former } = line
    const little = isLittle(line)
    if (!former && !little && edits.length > 0 && isMadeAnew(line, letters, whole)) {
      for (const edit of edits) edit.isNeeded = true
      // A sentence keeps the blank before it.
      const before = Math.min(own[0]!, edits[0]!.at) - 1
      return whole[before] === ' ' && isOwn(letters, before) ? [before, ...own] : own
    }
    const first = own.find((place) => /[^\s,]/.test(whole[place]!))
    const isOwnLine = !former && first !== undefined
    for (const edit of edits) {
      const { at, gone, text } = edit
      const isMine = isOwnLine || isWithinOwn(edit, line, letters, whole)
      const isFirst = edit === edits[0] && !(first! < at)
      if (!gone && WORD.test(text)) edit.isAhead = isFirst || /^\S.*\s$/.test(text)
      else if (text === ',') edit.isAhead = false
      edit.isInside = little && isMine && !text.includes('\n') && !isSentence(edit)
    }
    return []
  })
}
