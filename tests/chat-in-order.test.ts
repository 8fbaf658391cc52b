/** Messages and chats in windows that hear nothing of each other, or of the server, for a while. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button, composer, finished, send } from './support/locators'
import { control, openWorkspace } from './support/world'

const open = () => openWorkspace({ path: '/bot/mira' })
const prompts = (page: Page) => page.locator('[data-role=user] [data-slot=user-bubble]').allTextContents()

it.each(['an existing', 'a new'])(
  'sends what was typed offline in %s chat, once and in order',
  async (kind) => {
    const page = await open()
    const before = kind === 'a new' ? [] : ['Hello']
    if (kind !== 'a new') {
      await send(page, 'Hello')
      await finished(page)
    } else await composer(page).waitFor()
    await control('fail', { call: 'SOCKET *', times: 1000 })
    await control('drop')
    await page.getByText('Connection lost. Reconnecting…').waitFor()
    await composer(page).focus()
    const texts = ['one', 'two', 'three']
    for (const text of texts) {
      await page.keyboard.type(text)
      await page.keyboard.press('Enter')
    }
    await expect.poll(() => prompts(page)).toEqual([...before, ...texts])
    expect(await composer(page).inputValue()).toBe('')
    await control('heal')
    await expect
      .poll(() => page.locator('[data-role=assistant]').allTextContents(), { timeout: 30_000 })
      .toHaveLength(before.length + 3)
    await finished(page)
    await page.reload()
    await expect.poll(() => prompts(page)).toEqual([...before, ...texts])
  },
)

it('sends what was typed while the chat of an external agent was being made, in order', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  await button(page, /Tavro$/).click()
  await page.getByRole('menuitemradio', { name: 'Claude Code' }).click()
  await control('fail', { call: 'POST /api/tavro/bots/*/sessions', delay: 1000 })
  await composer(page).focus()
  const texts = ['one', 'two', 'three']
  for (const text of texts) {
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  await page.keyboard.type('four')
  await expect.poll(() => prompts(page), { timeout: 30_000 }).toEqual(texts)
  expect(await composer(page).inputValue()).toBe('four')
})

it('goes on with an empty chat when another window has deleted the one it shows', async () => {
  const page = await open()
  await send(page, 'Hello')
  await finished(page)
  const other = await page.context().newPage()
  await other.goto(page.url())
  await finished(other)
  await composer(other).focus()
  await other.keyboard.type('And then?')

  await page.locator('[data-slot=sidebar-session-row]').first().focus()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter')
  await button(page.getByRole('dialog'), 'Confirm').press('Enter')
  await expect.poll(() => prompts(page)).toEqual([])

  await other.bringToFront()
  await composer(other).press('Enter')
  await other.getByRole('alert').getByText('The conversation was not found.').waitFor()
  await expect.poll(() => composer(other).inputValue()).toBe('And then?')
  expect(await prompts(other)).toEqual([])
  await other.reload()
  await expect.poll(() => composer(other).inputValue()).toBe('And then?')
  await composer(other).press('Enter')
  await finished(other)
  expect(await prompts(other)).toEqual(['And then?'])
})

it('gives a first message that was lost with the connection to the next new chat when its tab is closed', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await page.routeWebSocket(/web\/ws/, (socket) => {
    const server = socket.connectToServer()
    socket.onMessage((frame) => {
      if (String(frame).includes('Half a thought')) void socket.close({ code: 1012 })
      else server.send(frame)
    })
  })
  // Only a new document's sockets are routed.
  await page.reload()
  await page.getByText('Night shift Wismar').first().click({ button: 'middle' })
  await page.getByRole('tab', { name: 'New Chat' }).click()
  await send(page, 'Half a thought')
  await page.getByRole('alert').first().waitFor()
  await page.getByRole('tab', { selected: true }).click({ button: 'middle' })
  await button(page, 'New Chat').first().click()
  await expect.poll(() => composer(page).inputValue()).toBe('Half a thought')
})
