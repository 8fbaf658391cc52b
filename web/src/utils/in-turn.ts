/** Makes a function that runs each work only after the ones before have ended, however they did. */
export function createTurns() {
  let last: Promise<unknown> = Promise.resolve()
  return function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = last.then(work)
    last = Promise.allSettled([result])
    return result
  }
}
