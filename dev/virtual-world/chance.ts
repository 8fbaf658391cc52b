/** Random numbers that are the same for the same seed. */
export class Chance {
  #state: number

  constructor(seed: number) {
    this.#state = seed >>> 0
  }

  next() {
    this.#state = (this.#state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // Stays below 1, as the largest value is (2 ** 32 - 1) / 2 ** 32; `pick` relies on that to
    // stay inside its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }

  /** True once in `times` calls, on average. */
  oneIn(times: number) {
    // With `Infinity`, as in `FINE`, this is never true, yet the call still uses up one number of
    // the sequence.
    return this.next() * times < 1
  }

  upTo(limit: number) {
    return this.next() * limit
  }

  pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.upTo(items.length))]!
  }

  uuid() {
    const digits = () =>
      Math.floor(this.next() * 2 ** 32)
        .toString(16)
        .padStart(8, '0')
    // Uses four draws, so each id moves the sequence on by four.
    const hex = digits() + digits() + digits() + digits()
    return [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20)].join('-')
  }
}
