import { shallowReactive } from 'vue'

const KEPT_MS = 10_000

/** By the order in which they were said. `components/status-line` holds them for screen readers. */
export const announcements = shallowReactive(new Map<number, string>())
let count = 0

/** Says something to people who can't see it happen, as soon as their screen reader has finished its sentence. */
export function announce(text: string) {
  count += 1
  const id = count
  announcements.set(id, text)
  setTimeout(() => announcements.delete(id), KEPT_MS)
}
