import { CLAUSE } from './line-owners'
import { isOwn, markOwn } from './own-letters'
import { applyEdits, type Edit, placeAfter, rebase } from './rebase-edits'
import { follow } from './text-changes'

/**
 * A line that comes back where others have removed the line end before or behind it takes the other one. Where they have
 * written lines behind the one above it, it stays with that.
 */
export function keepAsLine(edit: Edit, whole: string, outside: Edit[]): Edit {
  const { at, gone, text } = edit
  const isAmong = (place: number) =>
    outside.some((other) => {
      const length = Math.max(other.gone.length, other.text.startsWith('\n') ? 2 : 0)
      return other.at < place && other.at + length > place
    })
  if (gone || !isAmong(at)) return edit
  if (text.endsWith('\n') && whole[at - 1] === '\n' && !isAmong(at - 1))
    return { at: at - 1, gone, text: `\n${text.slice(0, -1)}` }
  if (text.startsWith('\n') && whole[at] === '\n' && !isAmong(at + 1))
    return { at: at + 1, gone, text: `${text.slice(1)}\n` }
  return edit
}

/**
 * A line that one has emptied may have been removed since, or hold a line of others. What comes back into it gets a line
 * again. Returns the edits that bring it back, and what then is left of the others.
 */
export function fillLines(own: Edit[], whole: string, outside: Edit[]) {
  let left = outside
  const filled = own.map((edit) => {
    const { at, gone, text } = edit
    const [indent] = /(^|\n)[^\S\n]*$/.exec(whole.slice(0, at)) ?? []
    const isBlank = indent !== undefined && /^[^\S\n]*(\n|$)/.test(whole.slice(at))
    if (gone || !isBlank || /^\n|\n$/.test(text)) return edit
    const here = outside.filter((other) => other.at <= at && other.at + other.gone.length >= at)
    const removed = here.find((other) => !other.text && /^,?\s*\n\s*$/.test(other.gone))
    if (removed) {
      left = left.filter((other) => other !== removed)
      const length = at - removed.at
      return { ...edit, text: removed.gone.slice(0, length) + text + removed.gone.slice(length) }
    }
    const written = here.find((other) => !other.gone && /^[^\n]*\S[^\n]*$/.test(other.text))
    if (!written) return edit
    const lineEnd = `\n${indent.replace('\n', '')}`
    left = left.map((other) => (other === written ? { ...other, text: lineEnd + other.text } : other))
    return { ...edit, text: text + lineEnd }
  })
  return { filled, left }
}

/** The edits of a text that has a line end more, which they remove, too. */
function withLineEnd(edits: Edit[], place: number) {
  const lineEnd = { at: place, gone: '\n', text: '' }
  const parts = edits.flatMap((edit) => {
    const { at, gone } = edit
    if (at >= place) return { ...edit, at: at + 1 }
    const length = place - at
    if (gone.length <= length) return edit
    return [
      { ...edit, gone: gone.slice(0, length) },
      { at: place + 1, gone: gone.slice(length), text: '' },
    ]
  })
  return rebase(
    [...parts, lineEnd].sort((one, other) => one.at - other.at),
    [],
    true,
  )
}

/** Between lines of others and one's own, the line end stays as long as both. It goes with the step before. */
export function leaveLineEnds(own: Edit[], before: Edit[][], whole: string, outside: Edit[]) {
  const lineEnds = outside.flatMap(({ at, gone, text, isInside, isNeeded }) => {
    const isLine = text && !isInside && (isNeeded || text.includes('\n'))
    const above = isLine && !text.startsWith('\n') ? [{ lineEnd: at - 1, isAbove: true }] : []
    return isLine && !text.endsWith('\n') ? [...above, { lineEnd: at + gone.length, isAbove: false }] : above
  })
  for (const { lineEnd, isAbove } of lineEnds) {
    const edit = own.find((edit) => edit.at <= lineEnd && edit.at + edit.gone.length > lineEnd)
    if (whole[lineEnd] !== '\n' || !edit) continue
    const left = applyEdits(whole, own)
    const place = follow(edit.at, own)
    const [line] = isAbove ? /.*$/.exec(left.slice(0, place))! : /^.*/.exec(left.slice(place))!
    const start = isAbove ? place - line.length : place
    if (!line || !isOwn(markOwn(before, left), start, start + line.length)) continue
    const length = lineEnd - edit.at
    const parts = [
      { ...edit, gone: edit.gone.slice(0, length) },
      { at: lineEnd + 1, gone: edit.gone.slice(length + 1), text: '' },
    ]
    own = own.flatMap((one) => (one === edit ? parts : one)).filter(({ gone, text }) => gone || text)
    before.push(withLineEnd(before.pop()!, placeAfter(lineEnd, own, true)))
  }
  return own
}

/** Words that others have put into one's own line go with the one that they belong to, and a clause with the sentence. */
export function leaveWords(own: Edit[], before: Edit[][], whole: string, outside: Edit[]) {
  const left = applyEdits(whole, own)
  const letters = markOwn(before, left)
  const isEnd = (other: Edit, at: number) =>
    other.at < at && other.at + other.gone.length >= at && other.gone.includes('\n')
  return outside.map((edit) => {
    const { at, gone, text, isInside, isAhead } = edit
    if (!isInside || gone || !/\p{L}/u.test(text)) return edit
    const place = follow(at, own)
    if (isAhead) return { ...edit, isNeeded: isOwn(letters, place) && /\S/.test(left[place]!) }
    if (!CLAUSE.test(text)) return edit
    const line = /.*$/.exec(left.slice(0, place))![0]
    const last = place - line.length + line.trimEnd().length - 1
    // Behind the end of a sentence they would belong to none.
    const isNeeded =
      /[^\s.!?]\s*$/.test(line) && isOwn(letters, last) && !own.some((other) => isEnd(other, at))
    return { ...edit, isNeeded }
  })
}
