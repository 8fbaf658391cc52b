import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { liveSlice, type State } from '../core/state'

const pace = liveSlice(() => ({ factor: 1, tasks: 1 }))

/** Scales a duration by the server's pace. */
export const paced = (state: State, ms: number) => ms * pace(state).factor

/** The same for the tasks that a reply leaves behind in the background. */
export const pacedTask = (state: State, ms: number) => ms * pace(state).tasks

export function setPace(state: State, factor: number, tasks = factor) {
  Object.assign(pace(state), { factor, tasks })
}

/** Waits at the server's pace; rejects when the signal aborts. */
export async function pause(state: State, ms: number, signal: AbortSignal): Promise<void> {
  const wait = paced(state, ms)
  // A timer lasts at least a millisecond, which is long for each of a thousand pieces.
  if (wait < 1) await setImmediate(undefined, { signal })
  else await sleep(wait, undefined, { signal })
}
