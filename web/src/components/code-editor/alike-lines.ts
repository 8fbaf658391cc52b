import { countShared, WORD } from './rebase-edits'

/** A text without the numbers and ticks of its entries. */
export const withoutMarks = (text: string) => text.replace(/\d+|(?<=\[)[ x](?=])/g, '')

export const findWords = (text: string) =>
  withoutMarks(text)
    .split(WORD)
    .filter((_, index) => index % 2)

/** Whether a word could be another one, which somebody has corrected. */
export const isCorrected = (word: string, other: string) =>
  countShared(word.toLowerCase(), other.toLowerCase()) * 2 >= Math.max(word.length, other.length)

/** The words of a line that another one lacks. */
function findLost(words: string[], others: string[]) {
  const left = [...others]
  return words.filter((word) => !left.includes(word) || !left.splice(left.indexOf(word), 1))
}

/** How many letters two lines have in common, where that are most of them. Those that both begin with count twice. */
function countAlike(one: string[], other: string[]) {
  const begin = one.slice(0, countShared(one, other))
  const length = [...one, ...begin].join('').length - findLost(one, other).join('').length
  return 2 * length < Math.max(one.join('').length, other.join('').length) ? 0 : length
}

/** Whether a line's last words are in the next one now, or its first ones in the one above, as in a text that is wrapped anew. */
function isWrapped(lines: string[], from: number, others: string[], to: number) {
  const [words, there] = [findWords(lines[from]!), findWords(others[to]!)]
  const lost = words.filter((word) => !there.includes(word))
  const haveMoved = (edge: string[], former: string[], start: number, nearest: number) => {
    const readNear = (all: string[], place: number) =>
      findWords(all.slice(Math.max(0, place), Math.max(0, place + 2)).join(''))
    const [was, is] = [readNear(lines, from + start), readNear(others, to + start)]
    const isIn = (near: string[]) => ` ${near.join(' ')} `.includes(` ${edge.join(' ')} `)
    // A short word may stand anywhere.
    const isThere = (word: string) => word === is.at(nearest) || (word.length > 3 && is.includes(word))
    const hasMoved =
      lost.some((word) => isThere(word) && !was.includes(word)) || (edge.length > 1 && isIn(is) && !isIn(was))
    return edge.join() !== former.join() && hasMoved
  }
  return (
    haveMoved(words.slice(-2), there.slice(-2), 1, 0) ||
    haveMoved(words.slice(0, 2), there.slice(0, 2), -2, -1)
  )
}

type Pair = readonly [number, number]

interface Pairs {
  letters: number
  pair?: Pair
  rest?: Pairs
}

/** Whether one could be a version of the other: code in place of a comment is none, whatever words they share. */
export function couldBe(one: string, other: string) {
  const [kinds, others] = [one, other].map((text) =>
    text.split('\n').flatMap((line) => (line.trim() ? /^\s*(\/[/*]|# |<!--)/.test(line) : [])),
  )
  return !kinds!.length || !others!.length || kinds!.some((isComment) => others!.includes(isComment))
}

/** The lines or sentences that are alike, so that the most letters stay. Each one stands at an odd place. */
function pairAlike(former: string[][], next: string[][], canPair: (from: number, to: number) => boolean) {
  const none: Pairs = { letters: 0 }
  let below: Pairs[] = Array.from({ length: next.length + 1 }, () => none)
  for (let from = former.length - 2; from > 0; from -= 2) {
    const row = below.with(-1, none)
    for (let to = next.length - 2; to > 0; to -= 2) {
      const letters = canPair(from, to) ? countAlike(former[from]!, next[to]!) : 0
      const rest = below[to + 2]!
      const unpaired = [below[to]!, row[to + 2]!]
      const paired: Pairs = letters ? { letters: letters + rest.letters, pair: [from, to], rest } : none
      row[to] = unpaired.reduce((best, one) => (one.letters > best.letters ? one : best), paired)
    }
    below = row
  }
  const pairs: Pair[] = []
  for (let best = below[1]; best?.pair; best = best.rest) pairs.push(best.pair)
  return pairs
}

/** Whether a line without another one is a part of one now, as when two have become one. */
const hasJoined = (lines: string[][], others: string[][], pairs: Pair[]) =>
  lines.some((words, place) => {
    const isPart = ([from, to]: Pair) =>
      3 * findLost([...lines[from]!, ...words], others[to]!).join('').length < words.join('').length
    return place % 2 === 1 && !pairs.some(([from]) => from === place) && pairs.some(isPart)
  })

/** The lines or sentences that stay though a little has changed in them. */
export function matchAlike(was: string[], is: string[], areLines = true) {
  if (was.length * is.length > 40_000) return []
  // A sentence may begin with a capital letter now.
  const read = (piece: string) => findWords(areLines ? piece : piece.toLowerCase())
  const [former, next] = [was.map(read), is.map(read)]
  const isParagraph = !areLines && !is.some((piece) => piece.includes('\n'))
  let [lastFrom, lastTo] = [-1, -1]
  const canPair = (from: number, to: number) => couldBe(was[from]!, is[to]!)
  const pairs = [...pairAlike(former, next, canPair), [was.length, is.length] as const].flatMap((pair) => {
    const [first, second] = [lastFrom + 2, lastTo + 2]
    const [count, others] = [(pair[0] - first) / 2, (pair[1] - second) / 2]
    ;[lastFrom, lastTo] = pair
    // As many lines as before, between two that stay, are the same ones, also with other words. In a paragraph, there may
    // be new sentences behind them.
    const areSame = count === others || (isParagraph && count < others)
    const same = Array.from({ length: areSame ? count : 0 }, (_, index): Pair => [
      first + 2 * index,
      second + 2 * index,
    ])
    const all = same.filter(([from, to]) => canPair(from, to))
    return pair[0] < was.length ? [...all, pair] : all
  })
  const turned = pairs.map(([from, to]): Pair => [to, from])
  // Lines that were joined, parted or wrapped anew are compared word by word, too.
  const isAnew =
    hasJoined(former, next, pairs) ||
    hasJoined(next, former, turned) ||
    (areLines && pairs.some(([from, to]) => isWrapped(was, from, is, to) || isWrapped(is, to, was, from)))
  return isAnew ? [] : pairs
}

/** A text of one sentence is compared as a whole. */
export const matchSentences = (was: string[], is: string[]) =>
  was.length + is.length > 6 ? matchAlike(was, is, false) : []
