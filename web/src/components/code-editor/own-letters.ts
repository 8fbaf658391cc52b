import type { Edit } from './rebase-edits'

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
