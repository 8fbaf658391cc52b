// @vitest-environment node
import { createWorld } from '..'
import { expect, it } from 'vitest'
import { Story } from './story'

/** How many orders to play from which seed on, and which one to play again with all its frames logged. */
const ORDERS = Number(process.env.CHAT_ORDERS ?? 1000)
const FIRST_SEED = Number(process.env.CHAT_ORDERS_FROM ?? 1)
const SEED = Number(process.env.CHAT_ORDERS_SEED)
/**
 * Seeds of orders that once showed a fault. They repeat it only while people and network draw the same random numbers.
 */
const ONCE_FAILED: number[] = [811, 4292]
/** Far more than an order takes on a busy computer. */
const LIMIT_PER_ORDER_MS = 1000

/** Plays one order. Answers its faults with all events before them, or nothing when all is well. */
async function play(seed: number, isTold = false): Promise<string> {
  const { chance, clock, network } = await createWorld(seed)
  const story = new Story(network, clock, chance)
  if (isTold) network.trace = (line) => story.note(line.slice(0, 300))
  await story.play()
  const faults = await story.faults()
  story.close()
  await clock.advance(0)
  return faults.length > 0 ? `CHAT_ORDERS_SEED=${seed}\n${story.toString()}\n\n${faults.join('\n')}` : ''
}

it(
  'keeps every message, once, whatever people, the network and the server do',
  async () => {
    if (SEED) return expect(await play(SEED, true)).toBe('')
    const range = Array.from({ length: ORDERS }, (_, index) => FIRST_SEED + index)
    const seeds = new Set([...ONCE_FAILED, ...range])
    const failures: string[] = []
    for (const seed of seeds) {
      const failure = await play(seed)
      if (!failure) continue
      failures.push(failure)
      // Written at once and on one line: a long run may be stopped, and a long story may be cut off.
      process.stdout.write(`CHAT_ORDERS_SEED=${seed} fails: ${failure.split('\n').at(-1)}\n`)
    }
    process.stdout.write(`played ${seeds.size} orders, ${ORDERS} of them from seed ${FIRST_SEED} on\n`)
    expect(failures[0] ?? '').toBe('')
  },
  60_000 + ORDERS * LIMIT_PER_ORDER_MS,
)
