// @vitest-environment node
import { createWorld } from '..'
import { expect, it } from 'vitest'
import { Story } from './story'

/** How many orders to play, and which one to play again with all its frames told. */
const ORDERS = Number(process.env.CHAT_ORDERS ?? 1000)
const SEED = Number(process.env.CHAT_ORDERS_SEED)
/** Far more than an order takes on a busy computer. */
const LIMIT_PER_ORDER_MS = 1000

/** What went wrong in this order, with its story; nothing when all is well. */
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
    const first = 1 + Math.floor(Math.random() * 1e9)
    let played = 0
    let failure = ''
    while (!failure && played < ORDERS) {
      failure = await play(first + played)
      played += 1
    }
    process.stdout.write(`played ${played} orders from CHAT_ORDERS_SEED=${first} on\n`)
    expect(failure).toBe('')
  },
  60_000 + ORDERS * LIMIT_PER_ORDER_MS,
)
