interface Listener {
  push: (event: object) => void
}

/** Passes published events on to the open event streams. */
export class Topics {
  readonly #listeners = new Map<string, Set<Listener>>()

  publish(topic: string, event: object) {
    for (const listener of this.#listeners.get(topic) ?? []) listener.push(event)
  }

  /** Listens from this moment on, so that nothing is lost before the first event is read. */
  listen(topic: string, signal: AbortSignal): AsyncIterableIterator<object> {
    const waiting: object[] = []
    let wake = () => {}
    const listener = {
      push(event: object) {
        waiting.push(event)
        wake()
      },
    }
    const listeners = this.#listeners.get(topic) ?? new Set()
    this.#listeners.set(topic, listeners.add(listener))
    signal.addEventListener('abort', () => {
      listeners.delete(listener)
      wake()
    })

    return (async function* () {
      while (!signal.aborted) {
        const event = waiting.shift()
        if (event) yield event
        else await new Promise<void>((resolve) => (wake = resolve))
      }
    })()
  }
}
