import { isOwn, markOwn } from './outside-edits'
import { type Edit, rebase } from './rebase-edits'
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

/** As long as one's own line stands above lines of others, so does its end. Only the step before takes that back. */
export function leaveLineEnds(own: Edit[], before: Edit[][], whole: string, outside: Edit[]) {
  for (const { at, gone, text } of outside) {
    const lineEnd = at - 1
    const edit = own.find((edit) => edit.at <= lineEnd && edit.at + edit.gone.length > lineEnd)
    if (gone || !text.endsWith('\n') || whole[lineEnd] !== '\n' || !edit) continue
    const isEmpty = (edit.text || whole.slice(0, edit.at)).endsWith('\n')
    const lineStart = whole.lastIndexOf('\n', edit.at - 1) + 1
    if (isEmpty || !isOwn(markOwn(before, whole), lineStart, edit.at)) continue
    const length = lineEnd - edit.at
    const parts = [
      { ...edit, gone: edit.gone.slice(0, length) },
      { at, gone: edit.gone.slice(length + 1), text: '' },
    ]
    own = own.flatMap((one) => (one === edit ? parts : one)).filter(({ gone, text }) => gone || text)
    before.push(withLineEnd(before.pop()!, follow(lineEnd, own)))
  }
  return own
}

/** The words that others have put into one's own line stay as long as a word that they belong to. */
export function leaveWords(own: Edit[], letters: Uint8Array, left: string, outside: Edit[]) {
  return outside.map((edit) => {
    const { at, gone, text, isInside } = edit
    if (!isInside || gone || !/\p{L}/u.test(text)) return edit
    const place = follow(at, own)
    if (/^\S.*\s$/.test(text)) return { ...edit, isNeeded: isOwn(letters, place) && left[place] !== '\n' }
    const hasLine = !own.some(
      (other) => other.at < at && other.at + other.gone.length >= at && other.gone.includes('\n'),
    )
    const [before] = /.*$/.exec(left.slice(0, place))!
    return { ...edit, isNeeded: hasLine && isOwn(letters, place - before.length + before.search(/\s*$/) - 1) }
  })
}
