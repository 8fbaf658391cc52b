import { shallowReactive } from 'vue'

const KEPT_MS = 10_000

/** Announcements by number, in order. `components/status-line` holds them for screen readers. */
export const announcements = shallowReactive(new Map<number, string>())
let count = 0

/** Announces a text to screen readers, which finish their sentence first. */
export function announce(text: string) {
  count += 1
  const id = count
  announcements.set(id, text)
  setTimeout(() => announcements.delete(id), KEPT_MS)
}
