let lastTurn: Promise<void> = Promise.resolve()

/**
 * Resolves in a task of its own, after all who asked before. Heavy jobs that start together, such as the diagrams
 * and charts of one reply, then leave the page time to answer between them.
 */
export function takeTurn(): Promise<void> {
  lastTurn = lastTurn.then(() => new Promise((resolve) => setTimeout(resolve)))
  return lastTurn
}
