/** A bot's page: settings that save themselves, reads that fail, and what a member may see. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { botIds, bots } from '../dev/server/world/bots'
import { button, composer } from './support/locators'
import { control, openWorkspace, server } from './support/world'

/**
 * Built from the bot's id and not its URL name, so routes on this path go on matching after a
 * rename.
 */
const MIRA = `/api/tavro/bots/${botIds.mira}`
const toggle = (page: Page, name: string, checked?: boolean) =>
  page.getByRole('switch', { name, exact: true, checked })
const errorToast = (page: Page) => page.getByText(/Request ID/).first()

/**
 * Opens an address outside the app first, so that the listener is in place before the app sends
 * anything. `writes` then holds the PUT bodies in the order of sending, refused ones included.
 */
async function openTab(address: string, email?: string) {
  const page = await openWorkspace({ path: '/api/ping', email })
  const writes: unknown[] = []
  page.on('request', (request) => request.method() === 'PUT' && writes.push(request.postDataJSON()))
  await page.goto(`${server.url}/settings/bots/${address}`)
  return { page, writes }
}

it('saves a URL name whose check ends after the page was left', async () => {
  const { page, writes } = await openTab('mira?tab=general')
  const field = page.getByRole('textbox', { name: 'URL Name' })
  let answerCheck = () => {}
  // The executor runs at once, so `answerCheck` already resolves the promise when the route is set
  // up. The check is held until the test calls it, after the page has been left.
  const left = new Promise<void>((resolve) => (answerCheck = resolve))
  await page.route('**/name-availability*', (route) => left.then(() => route.fallback()))
  await field.fill('mira-two')
  await button(page, 'Bots').first().click()
  await field.waitFor({ state: 'detached' })
  answerCheck()
  // The whole list is compared, so the name must be saved exactly once.
  await expect.poll(() => writes).toEqual([{ name: 'mira-two' }])
})

it('moves the address of the chat to a URL name that is saved after the return to it', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  let save = () => {}
  const returned = new Promise<void>((resolve) => (save = resolve))
  await page.route(`**${MIRA}`, async (route) => {
    // Holds back just the saving; reads of the same address go through, so the chat can open
    // meanwhile.
    if (route.request().method() === 'PUT') await returned
    await route.fallback()
  })
  await button(page, 'Bot Settings').click()
  await button(page, 'General').click()
  const field = page.getByRole('textbox', { name: 'URL Name' })
  await field.fill('mira-two')
  // One step back has to reach the chat, past both clicks above.
  await page.evaluate(() => history.back())
  await field.waitFor({ state: 'hidden' })
  // The save is still held, so the old name is the valid one and must stay in the address.
  expect(page.url()).toMatch(/\/bot\/mira$/)
  save()
  await page.waitForURL('**/bot/mira-two')
})

it('leads back to the chat after a change of the URL name', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await button(page, 'Bot Settings').click()
  await button(page, 'General').click()
  await page.getByRole('textbox', { name: 'URL Name' }).fill('mira-two')
  await page.waitForURL('**/settings/bots/mira-two*')
  // Holds a read by the old name. The chat must take the focus and accept typing before that
  // answer arrives.
  await control('fail', { call: 'GET /api/tavro/bots/mira', delay: 'release' })
  await button(page, 'Chat').last().click()
  await composer(page).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Hello')
  await control('release')
  await page.waitForURL('**/bot/mira-two')
  // The address has changed under the open chat; a composer built anew would have lost the text.
  expect(await composer(page).inputValue()).toBe('Hello')
})

it('sends only what changed, takes a refusal back, and keeps the field through a rename', async () => {
  const { page, writes } = await openTab('mira?tab=general')
  await toggle(page, 'Memory', true).click()
  await expect.poll(() => writes).toEqual([{ memory_enabled: false }])

  // Refuses the one setting and lets the rest through. A request without a body gives null here,
  // which `?.` turns into a pass.
  await page.route(`**${MIRA}/settings`, (route) =>
    route.request().postData()?.includes('show_tool_calls')
      ? route.fulfill({ status: 503, json: {}, headers: { 'x-request-id': 'refused' } })
      : route.fallback(),
  )
  await toggle(page, 'Show Tool Calls in IM', false).click()
  await errorToast(page).waitFor()
  // The switch was off before the click and must be off again after the refusal.
  await toggle(page, 'Show Tool Calls in IM', false).waitFor()

  await page.getByRole('textbox', { name: 'URL Name' }).fill('atlas')
  await page.getByText('This name is already taken').waitFor()
  // Text goes in at the caret, so "atlas" becomes "atlas-two" and later "atlas-twos". Each part
  // arrives only if the field has kept focus and caret through the refusal and the change of
  // address.
  await page.keyboard.insertText('-two')
  await page.waitForURL(/bots\/atlas-two\?tab=general/)
  await page.keyboard.insertText('s')
  await page.keyboard.press('Tab')
  await page.waitForURL(/bots\/atlas-twos\?tab=general/)
  // The new address must not take the keyboard back to the heading.
  await page.waitForTimeout(300)
  expect(await page.evaluate(() => document.activeElement?.getAttribute('role'))).toBe('combobox')
  await page.keyboard.press('Enter')
  await page.getByPlaceholder('Search timezone').fill('Tokyo')
  await page.getByRole('option', { name: 'Asia/Tokyo' }).click()
  // Skips the memory setting and the refused one, both sent earlier. The taken name "atlas" must
  // not appear among the writes.
  await expect
    .poll(() => writes.slice(2))
    .toEqual([{ name: 'atlas-two' }, { name: 'atlas-twos' }, { timezone: 'Asia/Tokyo' }])

  await button(page, 'Delete').click()
  await page.locator('#delete-bot-confirm').fill('atlas-twos')
  await page.keyboard.press('Enter')
  await page.getByText('Bot deleted').waitFor()
  expect(bots(server.state).has(botIds.mira)).toBe(false)
})

it('saves approval rules when their field is left, and sends refused ones again with the next change', async () => {
  const { page, writes } = await openTab('mira?tab=tool-approval')
  await page.locator('[data-advanced-section=tool-approval]').getByRole('switch').first().click()
  const rules = page.locator('#tool-approval-native-write-force')
  // The field takes a list separated by commas; it is stored as two patterns without the space
  // between them.
  await rules.fill('/etc/**, .env*')
  await rules.blur()
  await expect
    .poll(() => writes.at(-1))
    .toMatchObject({ tool_approval_config: { write: { force_review_globs: ['/etc/**', '.env*'] } } })

  await page.route('**/tool-approval', (route) =>
    route.request().postData()?.includes('/root')
      ? route.fulfill({ status: 503, json: {}, headers: { 'x-request-id': 'refused' } })
      : route.fallback(),
  )
  await rules.fill('/root/**')
  await rules.blur()
  await errorToast(page).waitFor()
  // Unlike a switch, a refused text field keeps what was typed, so that the work isn't lost.
  expect(await rules.inputValue()).toBe('/root/**')
  await page.unroute('**/tool-approval')
  const commands = page.locator('#tool-approval-native-exec-bypass')
  // An unrelated change, made once the route is lifted. Its request must carry the rules refused
  // before as well as its own value.
  await page.getByRole('radiogroup', { name: 'Shell command' }).getByRole('radio', { name: 'Ask' }).click()
  await commands.waitFor()
  await expect
    .poll(() => writes.at(-1))
    .toMatchObject({
      exec: 'ask',
      tool_approval_config: { write: { force_review_globs: ['/root/**'] } },
    })
  // One refused and one accepted: the page must not have repeated the rules by itself in between.
  expect(writes.filter((write) => JSON.stringify(write).includes('/root'))).toHaveLength(2)

  await button(page, 'Bots').first().click()
  await page.waitForURL(/settings\/bots$/)
  await page.goBack()
  // The field is not left by hand this time; going forward removes the page while the text is
  // unsaved, and that must save it.
  await rules.fill('/srv/**')
  await page.goForward()
  await expect
    .poll(() => writes.at(-1))
    .toMatchObject({ tool_approval_config: { write: { force_review_globs: ['/srv/**'] } } })
})

it('shows no figures, limits or settings for reads that failed', async () => {
  const page = await openWorkspace({ path: '/api/ping' })
  // Fails three kinds of read while the bot itself still loads, so the page opens with gaps. The
  // route has to be there before the first visit.
  await page.route(/\/api\/tavro\/bots\/.*\/(token-usage|container\/metrics|settings)/, (route) =>
    route.fulfill({ status: 503, json: {} }),
  )
  await page.goto(`${server.url}/settings/bots/mira`)
  await page.getByText('Failed to load').waitFor()
  // A failed read must not pass for an empty one: "No usage yet" would be a statement about the
  // bot.
  expect(await page.getByText('No usage yet').count()).toBe(0)
  expect(await page.getByRole('button', { name: /resources/ }).isDisabled()).toBe(true)

  await button(page, 'General').click()
  await page.getByRole('textbox', { name: 'URL Name' }).waitFor()
  await page.getByText('Failed to load').waitFor()
  // The URL name comes with the bot and is shown, but a switch without its setting would show a
  // state that nobody has read.
  expect(await page.getByRole('switch').count()).toBe(0)
})

it('opens by Enter the only tab that a search finds', async () => {
  const page = await openWorkspace({ path: '/settings/bots/mira' })
  await page.getByPlaceholder('Search', { exact: true }).fill('hooks')
  await page.keyboard.press('Enter')
  await page.waitForURL(/tab=advanced&section=hooks/)
})

it('gives a member without "manage" the overview alone, by address too', async () => {
  // Gives the bot an issue, so that the overview has diagnostics to offer and the wait below has
  // something to find.
  await control('bot', { bot: 'mira', issueCount: 1 })
  const { page } = await openTab('mira?tab=hooks', 'tomas@northwind.test')
  await page.getByRole('button', { name: /View diagnostics/ }).waitFor()
  // The link asked for the hooks tab; the address must be corrected too, not just the content.
  await page.waitForURL(/tab=overview/)
  expect(
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button').allInnerTexts(),
  ).toEqual(['Overview'])
  expect(await page.getByRole('button', { name: /Edit|resources/ }).count()).toBe(0)
})
