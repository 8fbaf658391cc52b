/**
 * A long transcript is divided into runs of turns. The browser skips a far run as a whole, so the cost of a frame
 * doesn't grow with the number of messages.
 */
import type { MessageTurn } from './message-turns'
import { estimatedTurnHeight } from './turn-height'

const TURNS_IN_RUN = 12
const TURN_GAP_PX = 24
const MESSAGE_GAP_PX = 4

export interface TurnRun {
  /** Rises from the oldest run to the newest. */
  number: number
  turns: MessageTurn[]
  /** The keys of its turns, in their order. */
  keys: string[]
}

/** A turn stays in the run that it had in `previous`: in another one it would be mounted anew. */
export function groupTurnRuns(
  turns: readonly MessageTurn[],
  keyOf: (id: string) => string,
  previous: readonly TurnRun[] = [],
): TurnRun[] {
  const known = new Map(previous.flatMap(({ number, keys }) => keys.map((key) => [key, number] as const)))
  const keys = turns.map(({ id }) => keyOf(id))
  const firstKnown = keys.findIndex((key) => known.has(key))
  const lastKnown = keys.findLastIndex((key) => known.has(key))
  const firstNumber =
    firstKnown < 0 ? 0 : known.get(keys[firstKnown]!)! - Math.ceil(firstKnown / TURNS_IN_RUN)

  const runs: TurnRun[] = []
  for (const [index, key] of keys.entries()) {
    let run = runs.at(-1)
    const isAmongKnown = index > firstKnown && index < lastKnown
    const isFull = (run?.keys.length ?? 0) >= TURNS_IN_RUN
    const number = known.get(key) ?? (run?.number ?? firstNumber) + (isFull && !isAmongKnown ? 1 : 0)
    if (!run || number > run.number) {
      run = { number, turns: [], keys: [] }
      runs.push(run)
    }
    run.turns.push(turns[index]!)
    run.keys.push(key)
  }
  return runs
}

const heights = new WeakMap<MessageTurn, number>()

function heightOf(turn: MessageTurn): number {
  let height = heights.get(turn)
  if (height === undefined) {
    const gaps = (turn.messages.length - 1) * MESSAGE_GAP_PX
    height = turn.messages.reduce((sum, message) => sum + Math.round(estimatedTurnHeight(message)), gaps)
    heights.set(turn, height)
  }
  return height
}

/** The height of a run before any of its messages is drawn. */
export const estimatedRunHeight = ({ turns }: TurnRun) =>
  turns.reduce((sum, turn) => sum + heightOf(turn), (turns.length - 1) * TURN_GAP_PX)
