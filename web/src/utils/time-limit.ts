/** Rejects when the work takes too long, and aborts its signal. A dead connection never fails by itself. */
export function withTimeLimit<Result>(
  limitMs: number,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const limit = new AbortController()
    const running = work(limit.signal)
    const timer = setTimeout(() => {
      const failure = new DOMException('The request took too long', 'TimeoutError')
      reject(failure)
      limit.abort(failure)
    }, limitMs)
    running.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
