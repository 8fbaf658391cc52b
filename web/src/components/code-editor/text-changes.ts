import { LcsDiff } from 'monaco-editor/base/common/diff/diff.js'
import { couldBe, matchAlike, matchSentences, withoutMarks } from './alike-lines'
import { countShared, type Edit, WORD } from './rebase-edits'

/** A line without its indent. A short one may stand anywhere, so it is compared by its words. */
const LINE = /(\S.{3,}\S)/u

/** A sentence ends before a blank and a capital letter. */
const SENTENCE = /(\S[^]*?[.!?](?=\s+\p{Lu})|\S[^]*\S)/u

/** Whether only those differ, as in entries that are counted anew or ticked. */
const isMarkedAnew = (gone: string, text: string) =>
  /\d/.test(gone) && withoutMarks(gone) === withoutMarks(text)

/** The words or lines that stay, by their places in both texts. A split text has them at the odd places. */
function match(was: string[], is: string[]) {
  // Only a word that stands nowhere as it is may have another first letter now.
  const [here, there] = [new Set(was), new Set(is)]
  const read = (piece: string) => (here.has(piece) && there.has(piece) ? piece : piece.toLowerCase())
  const findCommon = (pieces: string[], others: string[]) => {
    const common = new Set(others.map(read))
    return [...pieces.keys()].filter((place) => place % 2 && common.has(read(pieces[place]!)))
  }
  const [former, next] = [findCommon(was, is), findCommon(is, was)]
  let rounds = 0
  const { changes } = new LcsDiff(
    { getElements: () => former.map((place) => read(was[place]!)) },
    { getElements: () => next.map((place) => read(is[place]!)) },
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

/** Finds what differs within each difference. */
const within =
  (pieces: RegExp, find?: typeof match) =>
  ({ at, was, is }: ReturnType<typeof findBetween>[number]) => {
    const [former, next] = [was.join(''), is.join('')]
    return couldBe(former, next) ? findBetween(former, next, at, pieces, find) : { at, was, is }
  }

/** What differs between two words, sign by sign. A bracket that stays is no difference, whatever is set around it. */
const findSigns = ({ at, was, is }: ReturnType<typeof findBetween>[number]) =>
  findBetween(was[0]!, is[0]!, at, /(\S)/).map(({ at, was, is }) => ({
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

/** How badly a part of a line is cut out: best between two sentences, and else beside a blank or a comma. */
function rateItem(text: string, start: number, end: number) {
  const fits = (edge: RegExp) =>
    [start, end].every((place) => edge.test(text.slice(Math.max(0, place - 1), place + 1)))
  return fits(/^[.!?](\s|$)/) ? 1 : fits(/^\s|[\s,]$|^.?$/) ? 2 : 3
}

/** Blocks of lines often end alike, so that a new one may seem to begin before the last line of the one above it. */
const alignBlocks = (edits: Edit[], former: string, next: string) =>
  placeEdits(edits, former, ({ at, gone, text }, by, shift) => {
    const [whole, start] = gone ? [former, at + by] : [next, at + by + shift]
    const end = start + (gone || text).length
    if ((whole[end] ?? '\n') !== '\n') return 10 * rateItem(whole, start, end) + 10 + by / whole.length
    // What comes behind a line comes behind its last sign, too.
    if (whole[start] !== '\n') return 10
    return partAt(whole, start) + partAt(whole, end)
  })

/** What stands in a text from a place to the end of its line. */
export const readLine = (text: string, place: number) => /.*/.exec(text.slice(place))![0]

/** What comes behind a line may seem to begin within it, together with what comes there. */
const splitBehind = (edits: Edit[], former: string) =>
  edits.flatMap((edit, index) => {
    const { at, gone, text } = edit
    const tail = readLine(former, at + gone.length)
    const lineEnd = at + gone.length + tail.length
    const line = readLine(former, former.lastIndexOf('\n', at - 1) + 1)
    if (!line.trim() || (edits[index + 1]?.at ?? Infinity) <= lineEnd) return edit
    const isBehind = !gone && text.startsWith(tail)
    const [kept, comes] = isBehind ? ['', text.slice(tail.length)] : [gone + tail, text]
    const within = comes.slice(0, Math.max(0, comes.indexOf(`${kept}\n`)))
    // A comma belongs to the line that comes.
    if (/^[,;)]*$/.test(within)) return edit
    return [
      { at: isBehind ? lineEnd : at, gone: '', text: within },
      { at: lineEnd, gone: '', text: comes.slice(within.length + kept.length) + tail },
    ]
  })

/** What comes above a line may seem to begin within it, where its number, indent or first word changes. */
const splitAbove = (edits: Edit[], former: string) =>
  edits.flatMap((edit, index) => {
    const { at, gone, text } = edit
    const last = edits[index - 1]
    const lineStart = Math.max(former.lastIndexOf('\n', at - 1), last ? last.at + last.gone.length : 0)
    const before = former.slice(lineStart, at)
    const [line, next] = [before + gone, text.slice(text.lastIndexOf('\n'))]
    const start = countShared(line, next)
    const end = countShared(line.slice(start), next.slice(start), true)
    const [was, is] = [line, next].map((all) => all.slice(start, all.length - end))
    const tail = readLine(former, at + gone.length)
    const isBegun = WORD.test(tail) || partAt(former, at + gone.length) % 2 === 1
    const isCounted = line.startsWith('\n') && isMarkedAnew(line, next) && Number(was) < Number(is) && isBegun
    if (next === text || line === next || !next.startsWith('\n') || !(line + tail).trim()) return edit
    if (!/^\n\s*$/.test(before) && !isCounted) return edit
    return [
      { at: lineStart, gone: '', text: before + text.slice(0, -next.length) },
      { at: lineStart + start, gone: was!, text: is! },
    ]
  })

export const countIndent = (line: string) => /^\n*([^\S\n]*)/.exec(line)![1]!.length

/** Lines that come at the end of a block, and others behind it, may seem to be one edit, which ends as the block does. */
const splitBlocks = (edits: Edit[], former: string) =>
  edits.flatMap((edit) => {
    const { at, gone, text } = edit
    const end = former[at] === '\n' ? `\n${readLine(former, at + 1)}` : ''
    const length = text.indexOf(`${end}\n`)
    if (gone || !end.trim() || !text.startsWith('\n') || length < 1 || countIndent(text) <= countIndent(end))
      return edit
    return [
      { at, gone, text: text.slice(0, length) },
      { at: at + end.length, gone, text: text.slice(length + end.length) + end },
    ]
  })

/** What differs in as many lines as before differs line by line. */
function splitByLine({ at, gone, text }: Edit): Edit[] {
  const [lines, others] = [gone.split('\n'), text.split('\n')]
  if (lines.length !== others.length) return [{ at, gone, text }]
  return lines.flatMap((line, index) => {
    const edit = { at, gone: line, text: others[index]! }
    at += line.length + 1
    return line === edit.text ? [] : edit
  })
}

/** Edits that touch and only remove are one, and so are a sign and what comes behind it. */
function joinEdits(edits: Edit[]) {
  const joined: Edit[] = []
  for (const edit of edits) {
    const last = joined.at(-1)
    const touches = last && last.at + last.gone.length === edit.at
    const isOne = !last?.text && !edit.text ? true : !last?.gone && !edit.gone && !WORD.test(last?.text ?? '')
    if (touches && isOne) {
      last.gone += edit.gone
      last.text += edit.text
    } else joined.push({ ...edit })
  }
  return joined
}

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
    .flatMap(within(LINE, matchAlike))
    .flatMap(within(SENTENCE, matchSentences))
    .flatMap(within(WORD))
    .flatMap((words) =>
      words.was.length + words.is.length > 2 || WORD.test(words.was[0]!) ? words : findSigns(words),
    )
    .map(({ at, was, is }) => {
      const [gone, text] = [was.join(''), is.join('')]
      const shared = countShared(was[0]!, is[0]!)
      const end = countShared(was.at(-1)!, is.at(-1)!, true)
      const start = Math.min(shared, gone.length - end, text.length - end)
      const cut = (all: string) => all.slice(start, all.length - end)
      return { at: at + start, gone: cut(gone), text: cut(text) }
    })
    .flatMap(splitByLine)
  return alignBlocks(
    splitBlocks(splitAbove(splitBehind(joinEdits(edits), former), former), former),
    former,
    next,
  )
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
