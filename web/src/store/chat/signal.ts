import { shallowRef } from 'vue'

/** An event for other parts of the window to follow. */
export function createSignal<Event extends object>() {
  const signal = shallowRef<(Event & { seq: number }) | null>(null)
  let occurrences = 0
  return {
    signal,
    raise(event: Event) {
      signal.value = { ...event, seq: ++occurrences }
    },
    clear() {
      signal.value = null
    },
  }
}
