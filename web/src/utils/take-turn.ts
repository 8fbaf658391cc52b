let lastTurn: Promise<void> = Promise.resolve()

/**
 * Resolves in a task of its own, after all who asked before. Heavy jobs that start together, such as the diagrams
 * and charts of one reply, then leave the page time to answer between them.
 */
export function takeTurn(): Promise<void> {
  lastTurn = lastTurn.then(() => new Promise((resolve) => setTimeout(resolve)))
  return lastTurn
}

/**
 * Runs jobs at once until their costs add up to `allowance`, and the others in later turns. So an ordinary reply is
 * whole in its first frame, and one with hundreds of formulas doesn't stop the page.
 */
export function createPacer(allowance: number) {
  const waiting = new Set<{ cost: number; run: () => void }>()
  let spent = 0

  function runWaiting() {
    for (const job of waiting) {
      if (spent >= allowance) return
      if (spent === 0) void takeTurn().then(startTurn)
      spent += job.cost
      waiting.delete(job)
      job.run()
    }
  }

  function startTurn() {
    spent = 0
    runWaiting()
  }

  /** Adds a job with a cost above zero. The returned function takes the job back. */
  return (cost: number, run: () => void) => {
    const job = { cost, run }
    waiting.add(job)
    runWaiting()
    return () => waiting.delete(job)
  }
}
