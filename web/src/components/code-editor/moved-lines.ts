import { findWords, isCorrected, withoutMarks } from './alike-lines'
import { isOwn } from './own-letters'
import { type Edit, rebase } from './rebase-edits'
import { countIndent } from './text-changes'

/** Lines without the comma and the tick that come and go with their place. */
const findLines = (text: string) =>
  text.split('\n').map((line) => line.replace(/,$/, '').replace('[x]', '[ ]'))

/**
 * How many letters of a line another one lacks, in which others have changed or added a little; else infinite. A text that
 * has become a constant is in a line of its own, which begins otherwise.
 */
function countLost(line: string, other: string) {
  const [was, is] = [findWords(line), findWords(other)]
  const isIn = (words: string[], word = '') => words.some((one) => isCorrected(word, one))
  const lost = was.filter((word) => !isIn(is, word)).join('').length
  const { length } = was.join('')
  const isSame = isIn(is, was[0]) || isIn(was, is[0])
  return isSame && length > 4 && lost * 4 < length && is.join('').length < 2 * length ? lost : Infinity
}

export const isChanged = (line: string, other: string) => countLost(line, other) < Infinity

/** Where each line stands in another text, if it does so once. */
function findPlaces(lines: string[], others: string[]) {
  const findLost = (lines: string[], others: string[]) => {
    const there = new Set(others)
    return lines.filter((line) => withoutMarks(line).trim().length > 4 && !there.has(line))
  }
  const [gone, come] = [findLost(lines, others), findLost(others, lines)]
  // Entries that are alike but for their numbers may have been counted anew.
  const counted = new Set(come.map(withoutMarks))
  const alike = new Set(lines.map(withoutMarks).filter((words, index, all) => all.indexOf(words) !== index))
  const renumbered = new Set(gone.map(withoutMarks).filter((words) => counted.has(words) && alike.has(words)))
  const changed = new Map(
    gone.slice(0, 100).flatMap((line) => {
      const lost = come.slice(0, 100).map((other) => countLost(line, other))
      const least = lost.indexOf(Math.min(...lost))
      return lost[least]! < Infinity && lost.lastIndexOf(lost[least]!) === least ? [[line, come[least]!]] : []
    }),
  )
  const count = (all: string[]) => {
    const places = new Map<string, number>()
    for (const [index, line] of all.entries()) places.set(line, places.has(line) ? -1 : index)
    return places
  }
  const [here, there] = [count(lines), count(others)]
  return lines.map((line) => {
    if (renumbered.has(withoutMarks(line)) || here.get(line) === -1) return -1
    return there.get(changed.get(line) ?? line) ?? -1
  })
}

/** Which comma stands at the end of each line in the new order, if there are as many as it needs. */
function findCommas(
  sorted: number[],
  places: number[],
  whole: string,
  next: string,
  starts: number[],
  isOwnLine: (index: number) => boolean,
  isMine: (place: number) => boolean,
) {
  const [lines, nextLines] = [whole.split('\n'), next.split('\n')]
  const commas = lines.flatMap((line, index) => (line.endsWith(',') ? starts[index]! + line.length - 1 : []))
  const needed = sorted.filter((index) => (nextLines[places[index]!] ?? lines[index]!).endsWith(','))
  if (needed.length !== commas.length) return undefined
  const [own, others] = [commas.filter(isMine), commas.filter((place) => !isMine(place))]
  const found = new Map<number, number>()
  // The comma that one has typed with a line goes with it: it stands behind that, or behind the one above the last.
  const findComma = (index: number) => {
    let first = index
    while (isOwnLine(first - 1)) first -= 1
    const isAbove = own.includes(starts[first]! - 2)
    return own.indexOf(starts[index]! + (isAbove ? -2 : lines[index]!.length - 1))
  }
  const typed = new Map(sorted.filter(isOwnLine).map((index) => [index, own[findComma(index)]]))
  for (const [place, index] of sorted.entries()) {
    const comma = own.indexOf(typed.get(index) ?? -1)
    const target = needed.includes(index) ? index : sorted[place - 1]!
    if (comma < 0 || !needed.includes(target)) continue
    const former = found.get(target)
    found.set(target, own.splice(comma, 1)[0]!)
    if (former !== undefined) own.push(former)
  }
  for (const index of needed.filter((index) => !found.has(index))) {
    const [first, second] = isOwnLine(index) ? [own, others] : [others, own]
    found.set(index, (first.shift() ?? second.shift())!)
  }
  return found
}

/** Whether a line with one's own words stands beyond one that was below it, or above it. */
function hasMovedOwn(places: number[], hasOwn: (index: number) => boolean) {
  let below = Infinity
  const limits = places.toReversed().map((place) => {
    const limit = below
    if (place >= 0) below = Math.min(below, place)
    return limit
  })
  let above = -1
  return places.some((place, index) => {
    const isMoved = place >= 0 && (place < above || place > limits.at(-1 - index)!)
    above = Math.max(above, place)
    return isMoved && hasOwn(index)
  })
}

/** The lines in their new order. A blank one goes with what is below it, and any other that isn't found with what is above. */
function sortLines(lines: string[], places: number[]) {
  let place = -1
  const anchors = lines.map((line, index) => {
    if (places[index]! >= 0) place = places[index]!
    return line.trim() ? place : undefined
  })
  place = Infinity
  for (const index of [...lines.keys()].toReversed()) place = anchors[index] ??= place
  return [...lines.keys()].sort((one, other) => anchors[one]! - anchors[other]! || one - other)
}

const areAlike = (line: string, other: string) => isChanged(line, other) && isChanged(other, line)

/** The order of the letters where others have put the end of one's own lines above these, as they do with a comment. */
function findRaised(own: Uint8Array, whole: string, next: string) {
  const [lines, others] = [whole.split('\n'), next.split('\n')]
  const [here, there] = [new Set(lines), new Set(others)]
  const come = others.flatMap((text, index) =>
    text.trim() && !here.has(text) ? { text, above: others[index - 1] ?? '' } : [],
  )
  let start = 0
  const raised = lines.flatMap((line) => {
    const [from, end] = [start, start + line.length]
    start = end + 1
    if (there.has(line) || !isOwn(own, from, end)) return []
    const first = come
      .slice(0, 100)
      .find(({ text, above }) => line.startsWith(text) && areAlike(line.slice(text.length), above))
    return first ? { from: from + countIndent(line), middle: from + first.text.length, end } : []
  })
  if (raised.length === 0) return undefined
  let order = Array.from({ length: whole.length }, (_, place) => place)
  for (const { from, middle, end } of raised) {
    const text = middle + countIndent(whole.slice(middle, end))
    const line = [order.slice(text, end), order.slice(middle, text), order.slice(from, middle)]
    order = [order.slice(0, from), ...line, order.slice(end)].flat()
  }
  return order
}

/** The places of a text's letters, in the order that they have where others have moved lines with one's own words. */
export function findOrder(own: Uint8Array, whole: string, next: string) {
  const lines = findLines(whole)
  const places = findPlaces(lines, findLines(next))
  let start = 0
  const starts = whole.split('\n').map((line) => (start += line.length + 1) - line.length - 1)
  const endOf = (index: number) => (starts[index + 1] ?? whole.length + 1) - 1
  if (!hasMovedOwn(places, (index) => isOwn(own, starts[index]!, endOf(index))))
    return findRaised(own, whole, next)
  const sorted = sortLines(lines, places)

  // A line of one's own takes its line end along, which may stand before or behind it.
  const ends = starts.map((start, index) => (index > 0 ? start - 1 : undefined))
  const isMine = (place?: number) => place !== undefined && isOwn(own, place)
  const isBefore = new Set<number>()
  for (const index of starts.keys()) {
    const isOwnLine = lines[index] !== '' && !own.subarray(starts[index], endOf(index)).includes(0)
    if (!isOwnLine || isMine(ends[index]) || !isMine(ends[index + 1])) continue
    ;[ends[index], ends[index + 1]] = [ends[index + 1], ends[index]]
    isBefore.add(index)
  }
  // The first line has none before it, so another one takes that.
  let left = ends[sorted[0]!]
  const sortedEnds = sorted.map((index, place) => {
    if (place === 0) return undefined
    const end = ends[index]
    if (end !== undefined && !isMine(left)) return end
    const taken = left
    left = end
    return taken
  })
  for (let place = sorted.length - 2; place > 0; place--)
    if (isBefore.has(sorted[place]!) && sortedEnds[place] === ends[sorted[place]!])
      [sortedEnds[place], sortedEnds[place + 1]] = [sortedEnds[place + 1], sortedEnds[place]]

  const commas = findCommas(sorted, places, whole, next, starts, (index) => isMine(ends[index]), isMine)
  return sorted.flatMap((index, place) => {
    const letters = Array.from({ length: endOf(index) - starts[index]! }, (_, at) => starts[index]! + at)
    if (commas && whole[letters.at(-1) ?? -1] === ',') letters.pop()
    if (commas?.has(index)) letters.push(commas.get(index)!)
    return place > 0 ? [sortedEnds[place]!, ...letters] : letters
  })
}

function replace(letters: Int32Array, at: number, count: number, others: number[]) {
  const replaced = new Int32Array(letters.length + others.length - count)
  replaced.set(letters.subarray(0, at))
  replaced.set(others, at)
  replaced.set(letters.subarray(at + count), at + others.length)
  return replaced
}

/** The steps of a text, for the same letters in another order. Each letter that a step brings back has a new number. */
export function reorder(steps: Edit[][], whole: string, order: number[]) {
  let { length } = whole
  let [was, is] = [Int32Array.from(order).sort(), Int32Array.from(order)]
  const ordered = steps.toReversed().map((edits) => {
    const found: (Edit & { back: number[] })[] = []
    for (const { at, gone, text } of edits.toReversed()) {
      const back = Array.from(text.split(''), () => length++)
      // At the start of a line, words come back before the next one, and elsewhere behind the last one.
      const isFirst = at === 0 || whole[was[at - 1]!] === '\n'
      const isAhead = was[at] !== undefined && (gone || (isFirst && !text.includes('\n')))
      const after = isAhead ? is.indexOf(was[at]!) : at > 0 ? is.indexOf(was[at - 1]!) + 1 : 0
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
