import { LcsDiff } from 'monaco-editor/base/common/diff/diff.js'
import { countShared, type Edit, WORD } from './rebase-edits'

/** A line without its indent. A short one may stand anywhere, so it is compared by its words. */
const LINE = /(\S.{3,}\S)/u

/** A text without the numbers and ticks of its entries. */
export const withoutMarks = (text: string) => text.replace(/\d+|(?<=\[)[ x](?=])/g, '')

/** Whether only those differ, as in entries that are counted anew or ticked. */
const isMarkedAnew = (gone: string, text: string) =>
  /\d/.test(gone) && withoutMarks(gone) === withoutMarks(text)

/** The words or lines that stay, by their places in both texts. A split text has them at the odd places. */
function match(was: string[], is: string[]) {
  const findCommon = (pieces: string[], others: Set<string>) =>
    [...pieces.keys()].filter((place) => place % 2 && others.has(pieces[place]!))
  const [former, next] = [findCommon(was, new Set(is)), findCommon(is, new Set(was))]
  let rounds = 0
  const { changes } = new LcsDiff(
    { getElements: () => former.map((place) => was[place]!) },
    { getElements: () => next.map((place) => is[place]!) },
    // To compare two long texts that are hardly alike would take seconds.
    () => (rounds += 1) < 3000,
  ).ComputeDiff(false)
  for (const { originalStart, originalLength, modifiedStart, modifiedLength } of changes.toReversed()) {
    former.splice(originalStart, originalLength)
    next.splice(modifiedStart, modifiedLength)
  }
  const pairs = former.map((place, index) => [place, next[index]!] as const)
  // A short word between two that are new belongs to them.
  return pairs.filter(([from, to], index) => {
    const [before, after] = [pairs[index - 1] ?? [-1, -1], pairs[index + 1] ?? [was.length, is.length]]
    return (
      was[from]!.length > 3 || Math.min(from - before[0], to - before[1], after[0] - from, after[1] - to) < 3
    )
  })
}

const findWords = (text: string) => text.split(WORD).filter((_, index) => index % 2)

/** The lines that stay though a little has changed in them. */
function matchAlike(was: string[], is: string[]) {
  const [former, next] = [was, is].map((pieces) =>
    pieces.flatMap((piece, place) => (place % 2 ? [{ place, words: findWords(withoutMarks(piece)) }] : [])),
  )
  const pairs: (readonly [number, number])[] = []
  if (former!.length * next!.length > 10_000) return pairs
  /** How many letters stay, where that are most of them. */
  const countAlike = (one: string[], other: string[]) => {
    const left = [...other]
    const stays = one.filter((word) => left.includes(word) && left.splice(left.indexOf(word), 1))
    const [all, most] = [stays.join(''), Math.max(one.join('').length, other.join('').length)]
    return all.length * 2 >= most ? all.length : 0
  }
  // The most letters that can stay from here on.
  const best = former!.map(() => next!.map(() => 0))
  const at = (row: number, column: number) => best[row]?.[column] ?? 0
  const alike = former!.map((one) => next!.map((other) => countAlike(one.words, other.words)))
  for (let row = former!.length - 1; row >= 0; row--)
    for (let column = next!.length - 1; column >= 0; column--)
      best[row]![column] = Math.max(
        at(row + 1, column),
        at(row, column + 1),
        alike[row]![column]! && alike[row]![column]! + at(row + 1, column + 1),
      )
  for (let [row, column] = [0, 0]; row < former!.length && column < next!.length;) {
    const letters = alike[row]![column]!
    if (letters && at(row, column) === letters + at(row + 1, column + 1))
      pairs.push([former![row++]!.place, next![column++]!.place])
    else if (at(row, column) === at(row + 1, column)) row++
    else column++
  }
  // Words that have come into another line, or from one, are wrapped otherwise.
  const isElsewhere = (lines: string[], place: number, line: string, other: string) => {
    const others = lines.filter((_, index) => index !== place)
    const lost = findWords(withoutMarks(line)).filter((word) => !other.includes(word))
    const moved = lost.filter((word) => others.some((one) => one.includes(word)))
    return moved.some((word) => word.length > 3 || moved.length === lost.length)
  }
  const isWrapped = pairs.some(
    ([from, to]) => isElsewhere(is, to, was[from]!, is[to]!) || isElsewhere(was, from, is[to]!, was[from]!),
  )
  return isWrapped ? [] : pairs
}

/** What differs between the words or lines that stay, and within those that are only alike. */
function findBetween(
  former: string,
  next: string,
  at: number,
  pieces: RegExp,
  find: (was: string[], is: string[]) => (readonly [number, number])[] = match,
) {
  const [was, is] = [former.split(pieces), next.split(pieces)]
  const found: { at: number; was: string[]; is: string[] }[] = []
  const compare = (was: string[], is: string[]) => {
    const gone = was.join('')
    if (gone !== is.join('')) found.push({ at, was, is })
    at += gone.length
  }
  let [from, to] = [0, 0]
  for (const [fromEnd, toEnd] of find(was, is)) {
    compare(was.slice(from, fromEnd), is.slice(to, toEnd))
    compare([was[fromEnd]!], [is[toEnd]!])
    ;[from, to] = [fromEnd + 1, toEnd + 1]
  }
  compare(was.slice(from), is.slice(to))
  return found
}

/** What differs between two words, sign by sign. A bracket that stays is no difference, whatever is set around it. */
const findSigns = ({ at, was, is }: ReturnType<typeof findBetween>[number]) =>
  findBetween(was[0]!, is[0]!, at, /(\S+)/).map(({ at, was, is }) => ({
    at,
    was: [was.join('')],
    is: [is.join('')],
  }))

/** How badly a text is parted at a line end: not beside a blank line, and worst below a line that begins a block. */
function partAt(text: string, lineEnd: number) {
  const [above, below] = [text.lastIndexOf('\n', lineEnd - 1), lineEnd].map(
    (before) => /^[^\S\n]*(?=\S)/.exec(text.slice(before + 1))?.[0].length,
  )
  return above === undefined || below === undefined ? 0 : above === below ? 1 : above > below ? 2 : 3
}

/** Where a text repeats, an edit does the same a little higher or lower. Each one goes to where it costs least. */
export function placeEdits(
  edits: Edit[],
  former: string,
  rate: (edit: Edit, by: number, shift: number) => number,
) {
  const placed: Edit[] = []
  let shift = 0
  for (const [index, edit] of edits.entries()) {
    const { at, gone, text } = edit
    const block = gone && text ? '' : gone || text
    const last = placed.at(-1)
    const above = former.slice(last ? last.at + last.gone.length : 0, at)
    const below = former.slice(at + gone.length, edits[index + 1]?.at)
    const [up, down] = [countShared(block, above, true), countShared(block, below)]
    let [by, least] = [0, Infinity]
    for (let far = 0; far <= Math.max(up, down) && least > 0; far++) {
      for (const move of [far, -far]) {
        const cost = move < -up || move > down ? Infinity : rate(edit, move, shift)
        if (cost < least) [by, least] = [move, cost]
      }
    }
    const turn = (all: string) => all.slice(by) + all.slice(0, by)
    placed.push(by ? { at: at + by, gone: turn(gone), text: turn(text) } : edit)
    shift += text.length - gone.length
  }
  return placed
}

/** Blocks of lines often end alike, so that a new one may seem to begin before the last line of the one above it. */
const alignBlocks = (edits: Edit[], former: string, next: string) =>
  placeEdits(edits, former, ({ at, gone, text }, by, shift) => {
    const [whole, start] = gone ? [former, at + by] : [next, at + by + shift]
    const end = start + (gone || text).length
    if ((whole[end] ?? '\n') !== '\n') return Infinity
    // What comes behind a line comes behind its last sign, too.
    if (whole[start] !== '\n') return 10
    return partAt(whole, start) + partAt(whole, end)
  })

/** A new line seems to begin behind the number or indent of the next one, where that is counted anew or set further in. */
const splitLines = (edits: Edit[], former: string) =>
  edits.flatMap((edit, index) => {
    const { at, gone, text } = edit
    // What comes behind a line may seem to begin within it.
    const [tail] = /.*/.exec(former.slice(at + gone.length))!
    const lineEnd = at + gone.length + tail!.length
    if ((edits[index + 1]?.at ?? Infinity) > lineEnd) {
      const isLater = !gone && tail && text.startsWith(tail)
      const [kept, comes] = isLater ? ['', text.slice(tail.length)] : [gone + tail, text]
      const stays = comes.indexOf(`${kept}\n`)
      const lineStart = former.lastIndexOf('\n', at - 1) + 1
      if (stays > 0 && !/^[,;)]*$/.test(comes.slice(0, stays)) && former.slice(lineStart, lineEnd).trim())
        return [
          { at: isLater ? lineEnd : at, gone: '', text: comes.slice(0, stays) },
          { at: lineEnd, gone: '', text: comes.slice(stays + kept.length) + tail },
        ]
    }
    const last = edits[index - 1]
    const start0 = Math.max(former.lastIndexOf('\n', at - 1), last ? last.at + last.gone.length : 0)
    const before = former.slice(start0, at)
    const [line, next] = [before + gone, text.slice(text.lastIndexOf('\n'))]
    const start = countShared(line, next)
    const end = countShared(line.slice(start), next.slice(start), true)
    const [was, is] = [line, next].map((all) => all.slice(start, all.length - end))
    const isBlank = !line.trim() && (former[at + gone.length] ?? '\n') === '\n'
    const isBegun =
      /^.*[\p{L}\p{N}]/u.test(former.slice(at + gone.length)) || partAt(former, at + gone.length) % 2 === 1
    const isCounted = line.startsWith('\n') && isMarkedAnew(line, next) && Number(was) < Number(is) && isBegun
    if (next === text || line === next || isBlank || !next.startsWith('\n')) return edit
    if (!/^\n\s*$/.test(before) && !isCounted) return edit
    return [
      { at: start0, gone: '', text: before + text.slice(0, -next.length) },
      { at: start0 + start, gone: was!, text: is! },
    ]
  })

/** Where two texts differ. A word that stays is no difference, whatever is set around it. */
export function findChanges(former: string, next: string): Edit[] {
  // Equal lines at both ends need no comparison.
  const at = Math.max(0, former.lastIndexOf('\n', countShared(former, next) - 1))
  const tail = former.slice(former.length - countShared(former.slice(at), next.slice(at), true))
  const between = (text: string) => text.slice(at, text.length - tail.replace(/^.*\n?/, '').length)
  const [whole, wholeNext] = [between(former), between(next)]
  // That much at once changes only in a log.
  if (whole.length + wholeNext.length > 2_000_000) return [{ at, gone: whole, text: wholeNext }]

  // By words alone, a new line could take the first ones of the next line, which is like it.
  const edits = findBetween(whole, wholeNext, at, LINE)
    .flatMap((lines) => findBetween(lines.was.join(''), lines.is.join(''), lines.at, LINE, matchAlike))
    .flatMap((lines) => findBetween(lines.was.join(''), lines.is.join(''), lines.at, WORD))
    .flatMap((words) => (words.was.length + words.is.length > 2 ? words : findSigns(words)))
    .map(({ at, was, is }) => {
      const [gone, text] = [was.join(''), is.join('')]
      const shared = countShared(was[0]!, is[0]!)
      const end = countShared(was.at(-1)!, is.at(-1)!, true)
      const start = Math.min(shared, gone.length - end, text.length - end)
      const cut = (all: string) => all.slice(start, all.length - end)
      return { at: at + start, gone: cut(gone), text: cut(text) }
    })
  const joined = edits.filter((edit, index) => {
    const last = edits[index - 1]
    if (
      !last ||
      ((edit.text || last.text) && (edit.gone || last.gone || WORD.test(last.text))) ||
      last.at + last.gone.length !== edit.at
    )
      return true
    last.gone += edit.gone
    last.text += edit.text
    return false
  })
  return alignBlocks(splitLines(alignBlocks(joined, former, next), former), former, next)
}

/** Where a place is once the edits are made. What is put in right there comes behind it. */
export function follow(place: number, edits: readonly Edit[]) {
  let shift = 0
  for (const { at, gone, text } of edits) {
    if (at >= place) break
    const [start, end] = [place - at, at + gone.length - place]
    // Within a change, it stays as far from the nearer end.
    if (end > 0)
      return at + shift + (start < end ? Math.min(start, text.length) : Math.max(0, text.length - end))
    shift += text.length - gone.length
  }
  return place + shift
}
