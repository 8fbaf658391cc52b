/** False once the work that it was handed out for is out of date. */
export type IsCurrent = () => boolean

export type Generation = ReturnType<typeof createGeneration>

/**
 * Drops late answers: take an `isCurrent` before an `await` and ask it afterwards.
 *
 *     const isCurrent = loads.begin()
 *     const bots = await fetchBots()
 *     if (!isCurrent()) return
 */
export function createGeneration() {
  let current = 0

  /** Joins the present generation, beside other work that has begun in it. */
  function begin(): IsCurrent {
    const own = current
    return () => own === current
  }

  /** Outdates everything that has begun, as at a sign-out or a change of bot. */
  function advance() {
    current += 1
  }

  /** For work of which only the newest counts: outdates the earlier, and begins. */
  function supersede(): IsCurrent {
    advance()
    return begin()
  }

  return { begin, advance, supersede }
}
