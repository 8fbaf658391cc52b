import { isOwn } from './outside-edits'
import { type Edit, rebase } from './rebase-edits'
import { findWords, readLine, withoutMarks } from './text-changes'

/** Lines without the comma and the tick that come and go with their place. */
const findLines = (text: string) =>
  text.split('\n').map((line) => line.replace(/,$/, '').replace('[x]', '[ ]'))

/** The words of lines that others have changed into one that is like it but for its numbers. */
function findRenumbered(lines: string[], others: string[]) {
  const findLost = (lines: string[], others: string[]) => {
    const there = new Set(others)
    return new Set(lines.filter((line) => !there.has(line)).map(withoutMarks))
  }
  const come = findLost(others, lines)
  return new Set([...findLost(lines, others)].filter((words) => come.has(words)))
}

/** Where each line begins that could be found again. One that is too short or stands there twice couldn't. */
function findStarts(text: string, renumbered: Set<string>) {
  const starts = new Map<string, number>()
  const ends = text.split('\n')
  let start = 0
  for (const [index, line] of findLines(text).entries()) {
    const words = withoutMarks(line)
    if (words.trim().length > 4) starts.set(line, starts.has(line) || renumbered.has(words) ? -1 : start)
    start += ends[index]!.length + 1
  }
  return starts
}

/** Whether a line could be another one, in which others have changed or added a little. */
export function isChanged(line: string, other: string) {
  const [was, is] = [findWords(line), findWords(other)]
  const [all, lost] = [was, was.filter((word) => !is.includes(word))].map((words) => words.join('').length)
  return all! > 12 && lost! * 5 < all! && is.join('').length < 2 * all!
}

/** The places of a text's letters, in the order that they have where others have moved lines of one's own. */
export function findOrder(own: Uint8Array, whole: string, next: string) {
  const isWhollyOwn = (start: number, end: number) => !own.subarray(start, end).includes(0)
  const renumbered = findRenumbered(findLines(whole), findLines(next))
  const there = findStarts(next, renumbered)
  const here = findStarts(whole, renumbered)
  const come = [...there.keys()].filter((line) => !here.has(line)).slice(0, 100)
  const lines = [...here].flatMap(([line, here]) => {
    const isOwn = here >= 0 && isWhollyOwn(here, here + line.length)
    const changed = isOwn && !there.has(line) ? come.find((other) => isChanged(line, other)) : undefined
    const to = there.get(changed ?? line) ?? -1
    return here < 0 || to < 0 ? [] : [{ line, here, to, isOwn }]
  })
  const isAlone = new Set(lines.map(({ line }) => line))
  // One's own line has moved where it stands beyond a line that was below it, or above it.
  let [above, below] = [-1, Infinity]
  const limits = lines.toReversed().map(({ to, isOwn }) => {
    const limit = below
    if (!isOwn) below = Math.min(below, to)
    return limit
  })
  const moved = new Set<string>()
  for (const { line, to, isOwn } of lines) {
    const limit = limits.pop()!
    if (isOwn && (to < above || to > limit)) moved.add(line)
    else above = Math.max(above, to)
  }
  if (moved.size === 0) return undefined

  const put = new Map<number, number[]>()
  const taken = new Uint8Array(whole.length)
  const inNext = lines.toSorted((one, other) => one.to - other.to)
  let place = Math.max(0, (inNext.find(({ line }) => !moved.has(line))?.here ?? 0) - 1)
  for (const { line, here, to } of inNext) {
    // It takes along the line ends that one has typed, and the lines that belong to it.
    let start = here - Number(isOwn(own, here - 1))
    while (
      start < here &&
      isOwn(own, start - 1) &&
      whole[start - 1] + next[to - here + start - 1]! === '\n\n'
    )
      start -= 1
    const lineEnd = here + readLine(whole, here).length
    if (!moved.has(line)) {
      place = lineEnd
      continue
    }
    let end = isWhollyOwn(here, lineEnd) ? lineEnd : here + line.length
    for (;;) {
      const [more] = /^\n.*/.exec(whole.slice(end)) ?? ['']
      const isPart = more && !isAlone.has(more.slice(1)) && isWhollyOwn(end, end + more.length)
      if (!isPart || !next.startsWith(more!, to + end - here)) break
      end += more!.length
    }
    // A blank line belongs to what stands below it.
    while (end > lineEnd && whole[end - 1] === '\n') end -= 1
    end += Number(start === here)
    if (!isWhollyOwn(start, end) || taken.subarray(start, end).includes(1)) continue
    const at = place + Number(start === here && place > 0)
    const letters = Array.from({ length: end - start }, (_, index) => start + index)
    // On top of a text the line end comes behind the line.
    if (at === 0 && start < here) letters.push(letters.shift()!)
    put.set(at, [...(put.get(at) ?? []), ...letters])
    taken.fill(1, start, end)
  }
  return Array.from({ length: whole.length + 1 }, (_, index) => [
    ...(put.get(index) ?? []),
    ...(taken[index] || index === whole.length ? [] : [index]),
  ]).flat()
}

function replace(letters: Int32Array, at: number, count: number, others: number[]) {
  const replaced = new Int32Array(letters.length + others.length - count)
  replaced.set(letters.subarray(0, at))
  replaced.set(others, at)
  replaced.set(letters.subarray(at + count), at + others.length)
  return replaced
}

/** The steps of a text, for the same letters in another order. Each letter that a step brings back has a new number. */
export function reorder(steps: Edit[][], { length }: string, order: number[]) {
  let [was, is] = [Int32Array.from(order).sort(), Int32Array.from(order)]
  const ordered = steps.toReversed().map((edits) => {
    const found: (Edit & { back: number[] })[] = []
    for (const { at, gone, text } of edits.toReversed()) {
      const back = Array.from(text.split(''), () => length++)
      const after = at > 0 ? is.indexOf(was[at - 1]!) + 1 : 0
      if (text) found.push({ at: after, gone: '', text, back })
      // What one has written at once may stand in several places now.
      for (let start = 0; start < gone.length;) {
        const place = is.indexOf(was[at + start]!)
        let end = start + 1
        while (end < gone.length && is[place + end - start] === was[at + end]) end += 1
        found.push({ at: place, gone: gone.slice(start, end), text: '', back: [] })
        start = end
      }
      was = replace(was, at, gone.length, back)
    }
    found.sort((one, other) => one.at - other.at)
    for (const { at, gone, back } of found.toReversed()) is = replace(is, at, gone.length, back)
    return rebase(found, [], true)
  })
  return ordered.toReversed()
}
