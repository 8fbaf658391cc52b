/** The left column: its sessions, by mouse and by keyboard, and its width. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { people } from '../dev/server/world/accounts'
import { botIds } from '../dev/server/world/bots'
import { chats } from '../dev/server/world/chats'
import { newSession } from '../dev/server/world/session'
import { control, openWorkspace, server } from './support/world'

/**
 * Puts sessions straight into the server's state, each a minute older than the one before: number
 * 0 is from midnight on 1 January 2020 UTC, number 119 from 22:01 the evening before. Call it
 * before opening the page, so that the first list already counts them.
 */
function addSessions(count: number) {
  for (let index = 0; index < count; index++) {
    const at = new Date(Date.UTC(2020, 0, 1) - index * 60_000).toISOString()
    const record = newSession(botIds.mira, people.elena, {
      title: `Older chat ${index}`,
      created_at: at,
      updated_at: at,
    })
    chats(server.state).set(record.id, { record, turns: [] })
  }
}

const open = (options: Parameters<typeof openWorkspace>[0] = {}) =>
  openWorkspace({ path: '/bot/mira', ...options })

const column = (page: Page) => page.getByRole('complementary', { name: 'Navigation' })
/**
 * `hasText` matches any part of the text, so `Older chat 1` also finds 10 to 19 and 100 to 119.
 * Titles that aren't unique need `first` or `last`.
 */
const row = (page: Page, title: string) =>
  column(page).locator('[data-slot=sidebar-session-row]').filter({ hasText: title })
const tab = (page: Page, title: string) => page.getByRole('tab', { name: title, selected: true })
const focused = (page: Page) => page.locator(':focus')
/**
 * Starts waiting as soon as it is called, so the caller has to await the promise.
 */
const failureToast = (page: Page) =>
  page.getByRole('region', { name: 'Notifications' }).getByText('Something went wrong').waitFor()
const widthOf = async (page: Page) => (await column(page).boundingBox())!.width

it('opens a session, starts a new chat, and goes to another bot', async () => {
  const page = await open()
  await row(page, 'Night shift').click()
  await tab(page, 'Night shift').waitFor()
  expect(await row(page, 'Night shift').getAttribute('aria-current')).toBe('true')

  await column(page).getByRole('button', { name: 'New Chat' }).first().click()
  await tab(page, 'New Chat').waitFor()

  await column(page).getByRole('button', { name: 'Switch bot: Mira' }).click()
  await page.getByRole('menuitem', { name: 'Atlas' }).click()
  await page.waitForURL('**/bot/atlas')
  await row(page, 'The lines of the Aurora').waitFor()
})

it('renames and deletes a session by keyboard, and keeps the name after a failure', async () => {
  const page = await open()
  // A new chat takes the focus as it appears.
  await page.getByRole('textbox').and(focused(page)).waitFor()
  // From here the menu is reached by keys alone: ArrowDown and Tab move the focus, and Enter opens
  // the menu that holds Rename.
  await row(page, 'Launch mail').focus()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('menuitem', { name: 'Rename' }).press('Enter')
  const name = page.getByRole('dialog').getByRole('textbox')
  await name.fill('Tonight in Wismar')
  // Set up just before Enter, so that it hits the renaming. It is used up by that one call, which
  // is why the second Enter below succeeds.
  await control('fail', { call: 'PATCH /api/tavro/bots/*/sessions/*' })
  await page.keyboard.press('Enter')
  await failureToast(page)
  // The dialog must still be open with the typed name, so nobody has to type it again.
  expect(await name.inputValue()).toBe('Tonight in Wismar')
  await name.press('Enter')
  await row(page, 'Tonight in Wismar').waitFor()

  // The focus has to be back on the renamed row before Shift+F10, which opens the menu of whatever
  // is focused.
  await focused(page).and(row(page, 'Tonight in Wismar')).waitFor()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Confirm' }).press('Enter')
  await row(page, 'Tonight in Wismar').waitFor({ state: 'detached' })
})

it('follows what happens elsewhere', async () => {
  const page = await open()
  await row(page, 'Night shift').waitFor()
  await control('attention', { session: 'Our stand at the port days in Wismar', kind: 'failed' })
  await row(page, 'Our stand').getByRole('img', { name: 'Run failed' }).waitFor()

  // A second page of the same workspace makes the change, and the first has to show it without a
  // reload.
  const other = await open()
  await other.getByRole('textbox').fill('silence')
  // Until its model is known, a new chat takes no Enter.
  await other.locator('.send-button:enabled').waitFor()
  await other.keyboard.press('Enter')
  await row(page, 'silence').waitFor()
})

it('loads older sessions on the way down, and asks again when that failed', async () => {
  addSessions(120)
  const page = await open()
  await row(page, 'Older chat 1').first().waitFor()
  // Comes after the first rows have loaded, so the request for the next ones is the one that
  // fails.
  await control('fail', { call: 'GET /api/tavro/bots/*/sessions' })
  // A locator is looked up anew at each use, so `end` means the last older row loaded at that
  // moment and moves down as the list grows.
  const end = row(page, 'Older chat').last()
  await end.scrollIntoViewIfNeeded()
  await failureToast(page)
  // Leaving the end and coming back to it is what asks again after the failure.
  await row(page, 'Launch mail').scrollIntoViewIfNeeded()
  await end.scrollIntoViewIfNeeded()
  await row(page, 'Older chat 80').waitFor()
  await end.scrollIntoViewIfNeeded()
  await row(page, 'Older chat 119').waitFor()
})

it('is as wide as its language needs, and as somebody drags it', async () => {
  const page = await open()
  await row(page, 'Night shift').waitFor()
  expect(await widthOf(page)).toBe(304)

  // Grabs the edge just beyond the 304 pixels of the column. Moving from 305 to 381 adds 76, which
  // makes 380.
  await page.mouse.move(305, 400)
  await page.mouse.down()
  await page.mouse.move(381, 420)
  expect(await widthOf(page)).toBe(380)
  // Following the pointer would give 899, but the width stops at 480. After the button is
  // released, the move to 200 must change nothing.
  await page.mouse.move(900, 420)
  await page.mouse.up()
  await page.mouse.move(200, 420)
  expect(await widthOf(page)).toBe(480)
  await page.reload()
  await row(page, 'Night shift').waitFor()
  expect(await widthOf(page)).toBe(480)

  const japanese = await open({ locale: 'ja-JP' })
  // `column` looks for the English name `Navigation`, so the Japanese page is searched by role
  // alone.
  const aside = japanese.getByRole('complementary').first()
  await aside.getByText('Night shift').waitFor()
  expect((await aside.boundingBox())!.width).toBe(344)
})

it('is out of reach while it is hidden, and comes back as it was', async () => {
  const page = await open()
  // Folds the list before the column is hidden, so that the last step can tell whether this was
  // remembered.
  await column(page).getByRole('button', { name: 'Recents' }).click()
  await row(page, 'Night shift').waitFor({ state: 'hidden' })
  await page.keyboard.press('Control+b')
  await column(page).locator('[inert]').waitFor()
  await page.reload()
  await tab(page, 'New Chat').waitFor()
  await column(page).locator('[inert]').waitFor()
  // At -304 a column 304 wide ends exactly at the window's left edge, so none of it shows.
  expect((await page.locator('aside').first().boundingBox())!.x).toBe(-304)
  await page.keyboard.press('Control+b')
  // `expanded: false` shows that the list is still folded after both the reload and the hiding.
  await column(page).getByRole('button', { name: 'Recents', expanded: false }).waitFor()
})
