/** One edit of a text: at `at`, `gone` goes and `text` comes. Several are in order, and all count from the same text. */
export interface Edit {
  at: number
  gone: string
  text: string
  /** Whether it belongs to a line of one's own, in which others have written. */
  isInside?: boolean
  /** Whether words that come belong to the one behind them, and not to the one before. */
  isAhead?: boolean
  /** Whether it belongs to a line of others, which stays whole. */
  isNeeded?: boolean
}

export function applyEdits(whole: string, edits: Edit[]) {
  for (const { at, gone, text } of edits.toReversed())
    whole = whole.slice(0, at) + text + whole.slice(at + gone.length)
  return whole
}

/** In writings without blanks, and for pictures, each sign counts as a word. */
export const WORD = /([\p{Lo}\u{10000}-\u{10FFFF}]|[\p{LC}\p{M}\p{N}]+)/u

export function countShared(one: ArrayLike<string>, other: ArrayLike<string>, isAtEnd = false) {
  const at = (text: ArrayLike<string>) => (isAtEnd ? text[text.length - 1 - count] : text[count])
  let count = 0
  while (count < one.length && at(one) === at(other)) count += 1
  return count
}

/**
 * Whether nothing is left to do of one's own edit: somebody else has brought back the former text, or has replaced the
 * word that came for a former one. That would end up beside theirs.
 */
function isSettled({ at, gone, text }: Edit, other: Edit) {
  if (at < other.at || at + gone.length > other.at + other.gone.length) return false
  // A part of a line has no place once others have removed the line.
  const [before, behind] = [other.gone.slice(0, at - other.at), other.gone.slice(at + gone.length - other.at)]
  const isInRemoved = (gone ? before.trim() : before.includes('\n')) && behind.includes('\n')
  if (isInRemoved && !text.includes('\n') && !other.text) return true
  // What an entry is marked with goes with it.
  if (!text && other.isInside) return false
  const isOneWord = gone && /^[^\s\p{Lo}]+$/u.test(text)
  // A letter that one has deleted has no place in the word that has come for its own.
  const isPart =
    !gone && other.text && /^[\p{LC}\p{N}]+$/u.test(text) && at > other.at && !/\s/.test(other.gone)
  // A single line may stand in another block, too.
  const isBlock = !gone && /\S.*\n.*\S/.test(text)
  if (text === other.text || (isBlock && other.text.includes(text))) return true
  return WORD.test(other.gone) && (isOneWord || isPart || other.text.includes(text))
}

/** Whether a line of signs comes that no formatter adds, as the end of a block. */
const isLine = ({ gone, text }: Edit) => !gone && /^(\n|(?=.*\n$))\s*[^\s(),;>]/.test(text)

/** Whether an edit only sets or marks otherwise, as a formatter does. */
export const isSetting = (edit: Edit) => edit.isInside || (!isLine(edit) && !WORD.test(edit.gone + edit.text))

/** Whether such an edit lies in what the other one removes. */
function isWithin(edit: Edit, other: Edit) {
  const { at, gone } = edit
  const [start, end] = [at - other.at, at + gone.length - other.at]
  if (start < 0 || end > other.gone.length || edit.isNeeded) return false
  if (edit.isAhead === true && start === other.gone.length) return false
  if (edit.isAhead === false && start === 0) return false
  if (!isSetting(edit) || (edit.isInside && isSettled(other, edit))) return false
  if (gone || (start > 0 && end < other.gone.length)) return true
  // Beside a line end begins another line.
  return !other.text && /[^\n]/.test(other.gone[start] ?? other.gone[start - 1] ?? '\n')
}

/** Whether an edit is put in right before what another one replaces, or at the end of the line above. There it stays. */
function isRightBefore(edit: Edit, other: Edit) {
  const isAbove = !other.gone && other.text.startsWith('\n') && !/^\n|\n$/.test(edit.text)
  return !edit.gone && edit.at === other.at && (!!other.gone || isAbove)
}

/** Where a place is once the edits are made; `isBehind` says whether it lies behind what comes right there. */
export function placeAfter(place: number, edits: readonly Edit[], isBehind: boolean) {
  let shift = 0
  for (const { at, gone, text } of edits) {
    if (at > place || (at === place && !isBehind)) break
    shift += text.length - Math.min(gone.length, place - at)
  }
  return place + shift
}

function add(edits: Edit[], edit: Edit) {
  const { at, gone, text } = edit
  const last = edits.at(-1)
  const isAlike = !last?.isInside === !edit.isInside && !last?.isNeeded === !edit.isNeeded
  // Words within two lines of one's own may meet, and belong to other ones.
  const areTwo = edit.isInside && last?.text && text
  if (last && last.at + last.gone.length === at && isAlike && !areTwo) {
    last.gone += gone
    last.text += text
  } else if (gone || text) edits.push({ ...edit })
}

/**
 * What is left to do of some edits in a text in which `others` were made first. Either these or those are one's own. No
 * word that somebody else writes goes, but the blanks and signs that they set among one's own words go with those.
 */
export function rebase(edits: readonly Edit[], others: readonly Edit[], isOwn: boolean): Edit[] {
  const [isDone, isTaken] = isOwn ? [isSettled, isWithin] : [isWithin, isSettled]
  const rebased: Edit[] = []
  for (const edit of edits) {
    const { at, gone } = edit
    const end = at + gone.length
    const near = others.filter((other) => other.at <= end && other.at + other.gone.length >= at)
    if (near.length === 0) {
      add(rebased, { ...edit, at: placeAfter(at, others, false) })
      continue
    }
    // What lies in one's own edit stays where nothing is left to do of that.
    const isLeft = (other: Edit) => isOwn || !edits.some((one) => isSettled(other, one))
    if (near.some((other) => isDone(edit, other) && isLeft(other))) continue
    const taken = near.filter((other) => isTaken(other, edit))
    // What is taken goes with the former text, so the new one comes before it.
    const isBehind = isOwn
      ? near.some((other) => isRightBefore(other, edit) && !taken.includes(other))
      : taken[0]?.at !== at && !near.some((other) => isRightBefore(edit, other))
    add(rebased, { ...edit, at: placeAfter(at, others, isBehind), gone: '' })
    let start = at
    const removeUpTo = (stop: number) => {
      if (stop <= start) return
      add(rebased, {
        ...edit,
        at: placeAfter(start, others, true),
        gone: gone.slice(start - at, stop - at),
        text: '',
      })
    }
    let shift = 0
    for (const other of others) {
      if (other.at > end) break
      removeUpTo(other.at)
      if (taken.includes(other)) add(rebased, { at: other.at + shift, gone: other.text, text: '' })
      shift += other.text.length - other.gone.length
      start = Math.max(start, other.at + other.gone.length)
    }
    removeUpTo(end)
    // What others have done already is no edit.
    const last = rebased.at(-1)
    if (last?.gone === last?.text && !last?.isNeeded) rebased.pop()
  }
  return rebased
}
