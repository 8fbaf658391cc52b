/*
 * Checks how the registry picks, keeps and leaves the bot to chat with, using a fake API in place
 * of the server. The cases that need a registry get a fresh one from `openBots`, but share the
 * `currentBotId` ref and the user generation with it, so they can read the selection and act out a
 * sign-out by advancing the generation. Replacing `answer` between calls changes what the next
 * read returns, be it a list, a failure or a reply that is held back.
 */
import { beforeEach, describe, expect, it, type MockInstance, vi } from 'vitest'
import { ref } from 'vue'
import { createGeneration } from '@/utils/generation'
import { createChatBots, pickFallbackBot } from './bots'
import type { BotRecord } from './types'

const currentBotId = ref<string | null>(null)
let logged: MockInstance
const generation = createGeneration()
let answer: () => Promise<BotRecord[]>
let forgotten: string[] = []

/** "a b:creating": two bots, one of them still being made. */
const listOf = (bots: string) =>
  bots
    .split(' ')
    .filter(Boolean)
    .map((bot) => bot.split(':'))
    .map(([id = '', status]): BotRecord => ({ id, status }))

function openBots(selected: string | null, bots = '') {
  currentBotId.value = selected
  answer = async () => listOf(bots)
  forgotten = []
  return createChatBots({
    selection: { currentBotId },
    api: { fetchBots: () => answer() },
    userScopeGeneration: generation,
    selectBot: async (botId) => {
      currentBotId.value = botId
    },
    // Notes the selected bot along with the forgotten one, which lets a test prove that the
    // selection moved first.
    forgetChats: (botId) => void forgotten.push(`${botId}, with ${currentBotId.value} in front`),
  })
}

beforeEach(() => {
  logged = vi.spyOn(console, 'error').mockImplementation(() => {})
})

describe('the bot to chat with', () => {
  // Columns are name, selected bot, listed bots and expected bot. In the fifth row `b` is selected
  // but still pending, so the fallback runs; with no ready bot it takes the first that isn't being
  // deleted, `a`.
  it.each([
    ['the selected one', 'b', 'a b', 'b'],
    ['the first when none is selected', null, 'a b', 'a'],
    ['none of an empty team', 'a', '', null],
    ['a broken one rather than one that is not ready', 'a', 'a:deleting b:creating c:failed', 'c'],
    ['one that is being made when there is no other', 'b', 'a:creating b:creating', 'a'],
    ['none that is being deleted', 'a', 'a:deleting', null],
  ])('is %s', async (_name, selected, bots, expected) => {
    const chatBots = openBots(selected, bots)
    expect([await chatBots.ensureBot(), currentBotId.value]).toEqual([expected, expected])
    expect(chatBots.bots.value).toEqual(listOf(bots))
  })

  it('stays when the bots cannot be read', async () => {
    const { ensureBot, refreshBots } = openBots('a')
    answer = async () => {
      throw new Error('offline')
    }
    // `ensureBot` logs and rethrows while `refreshBots` only logs. Both fail before they touch the
    // selection.
    await expect(ensureBot()).rejects.toThrow('offline')
    await refreshBots()
    expect(currentBotId.value).toBe('a')
    expect(logged.mock.calls.map(([text]) => text)).toEqual([
      'Failed to fetch bots:',
      'Failed to refresh bots:',
    ])
  })
})

// A refresh is more lenient than `ensureBot`: it leaves a bot only when that is gone or being
// deleted, so `b:creating` stays selected here.
it.each([
  ['one that is being made', 'b', 'a b:creating', 'b'],
  ['not one that is gone', 'b', 'a', 'a'],
  ['not one that is being deleted', 'b', 'b:deleting c', 'c'],
  ['none when no other can be had', 'b', 'b:deleting', null],
  ['none when none was selected', null, 'a', null],
])('keeps after a refresh %s', async (_name, selected, bots, expected) => {
  await openBots(selected, bots).refreshBots()
  expect(currentBotId.value).toBe(expected)
})

it('lets go of the chats of deleted bots, once the window is with another', async () => {
  const { refreshBots } = openBots('a', 'a b c')
  await refreshBots()
  expect(forgotten).toEqual([])
  answer = async () => listOf('b:deleting c')
  await refreshBots()
  expect(forgotten).toEqual(['a, with c in front', 'b, with c in front'])
})

it('drops what was asked for somebody who has left', async () => {
  const { bots, ensureBot, refreshBots } = openBots('gone', 'a')
  const answers = [ensureBot(), refreshBots()]
  // Both reads are still waiting for their answers at this point, so they find the user changed
  // and drop the list.
  generation.advance()
  expect([await answers[0], bots.value, currentBotId.value]).toEqual([null, [], 'gone'])
  answer = async () => {
    throw new Error('signed out')
  }
  const late = ensureBot()
  generation.advance()
  // A failure that arrives after the sign-out resolves to null as well, and isn't logged.
  expect([await late, logged.mock.calls]).toEqual([null, []])
})

it('takes a bot without an id for none', () => expect(pickFallbackBot([{ id: '' }])).toBeNull())

it('keeps a new bot when a list from before its creation arrives late', async () => {
  const { bots, refreshBots } = openBots('new')
  let answerLate!: (list: BotRecord[]) => void
  answer = () => new Promise((resolve) => (answerLate = resolve))
  const older = refreshBots()
  answer = async () => listOf('a new')
  await refreshBots()
  // Read 1 answers after read 2 was shown. As 1 is not above 2, its list is dropped; otherwise
  // `new` would look deleted and lose the selection to `a`.
  answerLate(listOf('a'))
  await older
  expect([bots.value, currentBotId.value]).toEqual([listOf('a new'), 'new'])
})
