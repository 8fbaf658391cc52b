// @vitest-environment node
import { createWorld } from '..'
import { expect, it } from 'vitest'
import { Story } from './story'

/** How long to play, and which order to play again. */
const SECONDS = Number(process.env.CHAT_ORDERS_SECONDS ?? 4)
const SEED = Number(process.env.CHAT_ORDERS_SEED)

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

const seconds = () => Number(process.hrtime.bigint()) / 1e9

it(
  'keeps every message, once, whatever people, the network and the server do',
  async () => {
    if (SEED) return expect(await play(SEED, true)).toBe('')
    const first = Math.floor(seconds() * 1e6) % 1e9
    const end = seconds() + SECONDS
    let seed = first
    let failure = ''
    while (!failure && seconds() < end) failure = await play(seed++)
    process.stdout.write(`played ${seed - first} orders from CHAT_ORDERS_SEED=${first} on\n`)
    expect(failure).toBe('')
  },
  (SECONDS + 60) * 1000,
)
