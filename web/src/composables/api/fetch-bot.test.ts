/*
 * Gives the SDK client a small server in memory: a path whose last segment is in the set of names
 * gets the bot, and other paths get a 404. Changing that set then plays a rename and a deletion.
 */
import { client } from '@tavro/sdk'
import { expect, it } from 'vitest'
import { fetchBot } from './fetch-bot'

it('finds a bot that a colleague has renamed, but not one that was deleted', async () => {
  const bot = { id: 'bot-1', name: 'mira' }
  const names = new Set<string>()
  client.setConfig({
    baseUrl: 'http://server.test',
    async fetch(input) {
      const asked = new URL((input as Request).url).pathname.split('/').pop()!
      return names.has(asked) ? Response.json(bot) : Response.json({}, { status: 404 })
    },
  })
  for (const name of [bot.id, bot.name]) names.add(name)
  await fetchBot('mira')

  names.delete('mira')
  bot.name = 'mira-two'
  expect(await fetchBot('mira')).toMatchObject({ id: 'bot-1', name: 'mira-two' })
  names.clear()
  expect(await fetchBot('mira')).toBeNull()
})
