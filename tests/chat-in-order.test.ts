/** Messages and chats in windows that hear nothing of each other, or of the server, for a while. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button, composer, finished, send } from './support/locators'
import { control, openWorkspace } from './support/world'

const open = () => openWorkspace({ path: '/bot/mira' })
/**
 * Reads the texts present at this moment without waiting, which is why most callers poll it.
 */
const prompts = (page: Page) => page.locator('[data-role=user] [data-slot=user-bubble]').allTextContents()

it.each(['an existing', 'a new'])(
  'sends one message at a time from %s chat while offline, and keeps the next one in the composer',
  async (kind) => {
    const page = await open()
    const before = kind === 'a new' ? [] : ['Hello']
    if (kind !== 'a new') {
      await send(page, 'Hello')
      await finished(page)
    } else await composer(page).waitFor()
    // New sockets must fail before the present one is dropped, or the page would be connected
    // again at once. The high count keeps it offline until 'heal'.
    await control('fail', { call: 'SOCKET *', times: 1000 })
    await control('drop')
    await page.getByText('Connection lost. Reconnecting…').waitFor()
    // Starting from a button that isn't busy makes the busy one awaited below a result of sending
    // 'one'.
    await page.locator('[aria-busy=false].send-button').waitFor({ state: 'attached' })
    await composer(page).focus()
    // Both texts are typed on the page's keyboard without a new focus, so the composer has to keep
    // it after the first Enter. The second Enter comes while 'one' is still on its way and must
    // leave 'two' where it is.
    for (const text of ['one', 'two']) {
      await page.keyboard.type(text)
      await page.keyboard.press('Enter')
    }
    await page.locator('[aria-busy=true].send-button').waitFor()
    expect([await prompts(page), await composer(page).inputValue()]).toEqual([[...before, 'one'], 'two'])
    await control('heal')
    await page.locator('.send-button:enabled').waitFor({ timeout: 30_000 })
    // Getting the connection back doesn't send 'two' by itself. It takes another Enter.
    await page.keyboard.press('Enter')
    await expect.poll(() => composer(page).inputValue()).toBe('')
    await expect.poll(() => prompts(page)).toEqual([...before, 'one', 'two'])
    await finished(page)
    // After a reload the list no longer comes from the page's memory, so a message that was lost,
    // doubled or stored in the wrong order would show.
    await page.reload()
    await expect.poll(() => prompts(page)).toEqual([...before, 'one', 'two'])
  },
)

it('keeps what is typed while the chat of an external agent is being made', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  await button(page, /Tavro$/).click()
  await page.getByRole('menuitemradio', { name: 'Claude Code' }).click()
  // The creation of the session hangs until 'release', so 'one' is sent and 'two' is typed while
  // there is no chat yet.
  await control('fail', { call: 'POST /api/tavro/bots/*/sessions', delay: 'release' })
  await composer(page).focus()
  await page.keyboard.type('one')
  await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('two')
  await page.keyboard.press('Enter')
  await control('release')
  await finished(page)
  expect([await prompts(page), await composer(page).inputValue()]).toEqual([['one'], 'two'])
})

it.each(['at once', 'after a click into the field'])(
  'sends only the correction that is typed %s when a message was stopped before its reply began',
  async (when) => {
    const page = await open()
    await send(page, 'Hello')
    await finished(page)
    await send(page, 'silence')
    await button(page, 'Stop generating response').click()
    // In the 'at once' case nothing focuses the composer, so stopping must have left the focus
    // there for the correction to arrive at all.
    if (when !== 'at once') await composer(page).click()
    await page.keyboard.type('No, list them first please')
    await page.locator('.send-button:enabled').waitFor()
    await page.keyboard.press('Enter')
    await finished(page)
    // The exact list rules out both a separate 'silence' and one that is joined to the front of
    // the correction.
    await expect.poll(() => prompts(page)).toEqual(['Hello', 'No, list them first please'])
  },
)

it('sends a message that came back in front of newer text by a second Enter only', async () => {
  let answer = () => {}
  // The resolve function is taken out of the promise, so that the test decides when the server's
  // frames may pass.
  const isTyped = new Promise<void>((resolve) => (answer = resolve))
  const page = await open()
  await composer(page).waitFor()
  await page.routeWebSocket(/web\/ws/, (socket) => {
    const server = socket.connectToServer()
    // Every frame from the server waits for the same promise, and they are released in the order
    // they came. Frames from the page have no handler and go to the server as usual.
    server.onMessage((frame) => void isTyped.then(() => socket.send(frame)))
  })
  // Only a new document's sockets are routed.
  await page.reload()
  await send(page, 'refuse')
  await page.keyboard.type('two')
  // The refusal may reach the page only now that 'two' is in the composer, otherwise there would
  // be no newer text for the message to come back to.
  answer()
  await page.getByRole('alert').waitFor()
  await page.keyboard.press('Enter')
  // The first Enter sends nothing, since its user may not have seen yet that the older text has
  // come back. Both texts stand in the composer, parted by a blank line.
  expect([await prompts(page), await composer(page).inputValue()]).toEqual([[], 'refuse\n\ntwo'])
  await page.keyboard.press('Enter')
  await finished(page)
  expect(await prompts(page)).toEqual(['refuse\n\ntwo'])
})

it('goes on with an empty chat when another window has deleted the one it shows', async () => {
  const page = await open()
  await send(page, 'Hello')
  await finished(page)
  // A page of the same context shares its storage and login with the first one, like a second
  // window of the same browser.
  const other = await page.context().newPage()
  await other.goto(page.url())
  await finished(other)
  await composer(other).focus()
  await other.keyboard.type('And then?')

  // The deletion is done by keys alone: Shift+F10 opens the context menu of the focused row.
  await page.locator('[data-slot=sidebar-session-row]').first().focus()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter')
  await button(page.getByRole('dialog'), 'Confirm').press('Enter')
  await expect.poll(() => prompts(page)).toEqual([])

  await other.bringToFront()
  await composer(other).press('Enter')
  // The other window learns of the deletion only by trying to send. The text must then return to
  // the composer, the old messages must go, and the text must outlast a reload.
  await other.getByRole('alert').getByText('The conversation was not found.').waitFor()
  await expect.poll(() => composer(other).inputValue()).toBe('And then?')
  expect(await prompts(other)).toEqual([])
  await other.reload()
  await expect.poll(() => composer(other).inputValue()).toBe('And then?')
  // Until its model is known, a new page takes no Enter.
  await other.locator('.send-button:enabled').waitFor()
  await composer(other).press('Enter')
  await finished(other)
  expect(await prompts(other)).toEqual(['And then?'])
})

it('gives a first message that was lost with the connection to the next new chat when its tab is closed', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await page.routeWebSocket(/web\/ws/, (socket) => {
    const server = socket.connectToServer()
    socket.onMessage((frame) => {
      // The frame with the message never reaches the server, because the socket is closed in its
      // place. With a handler set, frames are no longer forwarded automatically, so all others
      // have to be passed on by hand.
      if (String(frame).includes('Half a thought')) void socket.close({ code: 1012 })
      else server.send(frame)
    })
  })
  // Only a new document's sockets are routed.
  await page.reload()
  // Opens another chat beside the new one, so that a tab is left when the one of the new chat is
  // closed.
  await page.getByText('Night shift Wismar').first().click({ button: 'middle' })
  await page.getByRole('tab', { name: 'New Chat' }).click()
  await send(page, 'Half a thought')
  await page.getByRole('alert').first().waitFor()
  // A middle click on the selected tab closes it, and with it the only place that shows the unsent
  // text.
  await page.getByRole('tab', { selected: true }).click({ button: 'middle' })
  await button(page, 'New Chat').first().click()
  await expect.poll(() => composer(page).inputValue()).toBe('Half a thought')
})
