/** The wait before the next try: `firstMs` after no earlier failure, then doubling up to `longestMs`. */
export const backoffMs = (earlierFailures: number, firstMs: number, longestMs: number) =>
  Math.min(firstMs * 2 ** earlierFailures, longestMs)
