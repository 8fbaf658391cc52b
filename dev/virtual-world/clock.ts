import { vi } from 'vitest'

const nextTurn = setImmediate

interface Timer {
  at: number
  run: () => void
}

/** Time that passes only when the test says so, for everything that the page and the server do. */
export class VirtualClock {
  now = Date.UTC(2024, 4, 6, 8)
  #timers = new Map<number, Timer>()
  #lastId = 0

  install() {
    vi.useFakeTimers({ toFake: ['Date'], now: this.now })
    vi.stubGlobal('setTimeout', (run: () => void, ms = 0) => this.#start(run, ms))
    vi.stubGlobal('clearTimeout', (id?: number) => this.#timers.delete(id ?? 0))
    vi.spyOn(performance, 'now').mockImplementation(() => this.now)
  }

  #start(run: () => void, ms: number) {
    // Whole milliseconds: rounding must not bring two timers out of order.
    this.#timers.set(++this.#lastId, { at: this.now + Math.max(0, Math.ceil(ms)), run })
    return this.#lastId
  }

  async advance(ms: number) {
    const end = this.now + Math.ceil(ms)
    for (;;) {
      // Lets every promise that can go on do so.
      await new Promise((resolve) => nextTurn(resolve))
      const [id, next] = this.#earliest()
      if (!next || next.at > end) break
      this.#timers.delete(id)
      this.#setTime(next.at)
      next.run()
    }
    this.#setTime(end)
  }

  #earliest(): [number, Timer | undefined] {
    let earliest: [number, Timer | undefined] = [0, undefined]
    for (const entry of this.#timers) {
      if (!earliest[1] || entry[1].at < earliest[1].at) earliest = entry
    }
    return earliest
  }

  #setTime(now: number) {
    if (now === this.now) return
    this.now = now
    vi.setSystemTime(now)
  }
}
