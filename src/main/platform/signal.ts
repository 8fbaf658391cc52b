/** An event to which listeners subscribe. */
export interface Signal<Args extends unknown[]> {
  /** Answers a function that ends this subscription. */
  on(listener: (...args: Args) => void): () => void
  emit(...args: Args): void
}

export function createSignal<Args extends unknown[] = []>(): Signal<Args> {
  // Each listener is wrapped, so that one function can subscribe twice.
  const listeners = new Set<{ call: (...args: Args) => void }>()
  return {
    on(listener) {
      const entry = { call: listener }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    emit: (...args) => listeners.forEach((entry) => entry.call(...args)),
  }
}

/** Emits the event, and answers whether a listener called `preventDefault`. */
export function emitPreventable<Event extends object>(
  signal: Signal<[Event & { preventDefault(): void }]>,
  event: Event,
): boolean {
  let prevented = false
  signal.emit({ ...event, preventDefault: () => void (prevented = true) })
  return prevented
}
