import type { ChatMessage } from '@/store/chat/types'

export interface RailSegment {
  id: string
  preview: string
}

/** A preview of this length is longer than a row of the list has room for. */
const PREVIEW_LENGTH = 200

/** A segment for each message in which the user wrote something. */
export const railSegments = (messages: readonly ChatMessage[]): RailSegment[] =>
  messages.flatMap((message) => {
    const text = message.role === 'user' ? message.text.trim() : ''
    return text ? [{ id: message.id, preview: text.slice(0, PREVIEW_LENGTH).replace(/\s+/g, ' ') }] : []
  })

/**
 * The place in an ordered list whose top is nearest to the anchor, the earlier one of two. It measures only a few of
 * them, since a long chat has thousands and this is asked in every frame of a scroll.
 */
export function nearestIndex(count: number, topOf: (index: number) => number, anchor: number): number {
  let low = 0
  let high = count - 1
  while (high - low > 1) {
    const middle = (low + high) >> 1
    if (topOf(middle) <= anchor) low = middle
    else high = middle
  }
  return Math.abs(topOf(high) - anchor) < Math.abs(topOf(low) - anchor) ? high : low
}
