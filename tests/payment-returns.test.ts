/** Leaving for a provider's page, looking back early, and coming back. */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { startTestShell, type TestShellOptions } from './shell/support'
import { PAGE_FOLDER } from './support/browser'
import { openFile, typeAtTheEnd } from './support/files'
import { browser, control, openWorkspace, server } from './support/world'

const HOSTED = /Airwallex payment page/

/**
 * Starts a desktop window and signs in. `abilities` lets a test replace what the shell can do,
 * such as opening an address outside. The result's `opened` list collects those addresses and
 * keeps growing, so tests can take it out at once and poll it later.
 */
async function openShell(abilities?: TestShellOptions['abilities']) {
  const shell = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER, abilities })
  onTestFinished(() => shell.close())
  const { page } = shell
  // The fetch below uses a relative address, so the window has to show the server's page first.
  await page.getByRole('button', { name: 'Google' }).waitFor()
  await page.evaluate(async () => {
    const body = JSON.stringify({ email: 'elena@northwind.test', password: 'northwind' })
    const headers = { 'Content-Type': 'application/json' }
    await fetch('/api/v1/auth/login', { method: 'POST', headers, body })
  })
  await page.reload()
  return shell
}

async function openBilling(page: Page) {
  await page.getByText('Elena Krüger').first().click()
  await page.getByRole('menuitem', { name: 'Settings' }).click()
  await page.getByText('Billing', { exact: true }).click()
}

/**
 * Stands for the user's return to the window. The page then asks for the state of what is pending,
 * and may do so several times before there is a result.
 */
const lookBack = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event('focus')))

/** Pays on the provider's page, in a browser that is signed in nowhere. */
async function finishOutside(url: string) {
  const outside = await browser.newPage()
  await outside.goto(url)
  // Returns once the provider has sent the browser back. The wait is set up before the click so
  // that the redirect can't slip by.
  const sentBack = outside.waitForRequest(`${server.url}/settings/billing?**`)
  await outside.getByRole('button', { name: 'Pay' }).click()
  await sentBack
}

async function chooseMethod(page: Page, name: RegExp) {
  await page.locator('[data-pay-method-trigger]').click()
  await page.getByRole('radio', { name }).click()
}

it('saves a card that is entered after an early look back and a reload, with the window on another page', async () => {
  // `opened` has to be the shell's own list and not a copy, since the address is added only later.
  const { page, opened } = await openShell()
  await openBilling(page)
  await page.getByRole('button', { name: 'Add payment method' }).click()
  await page.getByRole('radio', { name: HOSTED }).click()
  await page.getByRole('button', { name: /^Continue with/ }).click({ noWaitAfter: true })
  await expect.poll(() => opened, { timeout: 30_000 }).toHaveLength(1)
  await lookBack(page)
  await page.getByText('verification is not complete yet').waitFor()
  // The pending card has to outlast the reload. The window then moves to another page, and a
  // further early look must not make it forget the card either.
  await page.reload()
  await openBilling(page)
  await page.getByText('Usage', { exact: true }).first().click()
  await lookBack(page)

  await finishOutside(opened[0]!)
  await lookBack(page)
  await page.getByText('Payment method saved.').waitFor()
  await page.getByText('Billing', { exact: true }).first().click()
  // The card is expected in two places, and `count` doesn't wait by itself, hence the poll.
  await expect.poll(() => page.getByText('•••• 4242').count()).toBe(2)
})

it.for([
  { way: 'a look back', comeAgain: lookBack },
  {
    way: 'a restart that leads to the plans',
    // No focus event is sent here: loading the app again has to be enough to find the finished
    // purchase, even on the way to the plans.
    async comeAgain(page: Page) {
      await page.reload()
      await page.getByText('Elena Krüger').first().click()
      await page.getByRole('menuitem', { name: /^Upgrade/ }).click()
    },
  },
])(
  'activates a plan without a price that is finished after an early look back, at $way',
  async ({ comeAgain }) => {
    await control('books', { situation: 'free' })
    const { page, opened } = await openShell()
    await openBilling(page)
    await page.getByRole('button', { name: /^(Upgrade|Change) plan/ }).click()
    await page.getByRole('button', { name: 'Subscribe' }).first().click()
    await page.getByRole('button', { name: 'Add promotion code' }).click()
    await page.getByLabel('Enter promotion code').fill('FIRSTMONTH')
    await chooseMethod(page, HOSTED)
    await page.getByRole('button', { name: 'Save payment method & activate' }).click({ noWaitAfter: true })
    await expect.poll(() => opened, { timeout: 30_000 }).toHaveLength(1)
    // This look comes too early on purpose. It must not drop the purchase that is finished right
    // after it.
    await lookBack(page)
    await page.getByText('verification is not complete yet').waitFor()

    await finishOutside(opened[0]!)
    // After a restart the toast may come and go while the plans are still on their way.
    await Promise.all([page.getByText('Payment received.').waitFor(), comeAgain(page)])
    // The code brings the price to zero, so the books show a single charge of 0 along with the new
    // plan.
    expect(await control('books')).toMatchObject({ plan: 'go', charges: [{ amount: 0 }] })
  },
)

it('asks in another browser whether to activate the plan, and not whether to pay', async () => {
  await control('books', { situation: 'free' })
  const page = await openWorkspace({ path: '/plans?plan=go-monthly' })
  await page.getByRole('button', { name: 'Add promotion code' }).click()
  await page.getByLabel('Enter promotion code').fill('FIRSTMONTH')
  await chooseMethod(page, HOSTED)
  await page.getByRole('button', { name: 'Save payment method & activate' }).click()
  await page.getByRole('heading', { name: 'Stand-in payment page' }).waitFor()

  const other = await openWorkspace()
  // The payment begun in the first page is finished in this one, which didn't start it. It
  // therefore has to ask before it goes on, and since nothing is to be paid, the question is about
  // activating.
  await other.goto(page.url())
  await other.getByRole('button', { name: 'Pay' }).click()
  await other.getByRole('dialog', { name: 'Activate the subscription?' }).waitFor()
  await other.getByRole('button', { name: 'Save & activate' }).click()
  await other.getByText('Payment received.').waitFor()
  expect(await control('books')).toMatchObject({ plan: 'go' })
})

it('opens the page of the provider without a word about an unsaved file, or says that it did not open', async () => {
  // The first try to open the provider's page is rejected and has to end in an alert. With the
  // flag set, the same button has to work without starting over.
  let hasBrowser = false
  // The function gets the shell's usual abilities and returns those to replace, so the working
  // `openExternal` is still at hand for the second try.
  const { page, opened } = await openShell(({ openExternal }) => ({
    openExternal: (url) => (hasBrowser ? openExternal(url) : Promise.reject(new Error('no browser'))),
  }))
  const questions: string[] = []
  // With a listener in place, Playwright leaves each dialog to it, and the page would hang if one
  // were not answered. The list has to stay empty: the window itself isn't left, so the unsaved
  // file is no reason to ask.
  page.on('dialog', (dialog) => {
    questions.push(dialog.type())
    void dialog.dismiss()
  })
  await page.getByRole('button', { name: /^Switch bot/ }).click()
  await page.getByRole('menuitem', { name: 'Atlas' }).click()
  await openFile(page, 'harbour/src/berths/allocate.ts')
  await typeAtTheEnd(page, 'mine')
  await openBilling(page)
  await page.getByRole('button', { name: 'Top up' }).click()
  await chooseMethod(page, HOSTED)
  await page.getByRole('button', { name: '$20', exact: true }).click()

  const pay = page.getByRole('button', { name: 'Continue to payment · $20.00' })
  await pay.click({ noWaitAfter: true })
  await page.getByRole('alert').filter({ hasText: "couldn't complete the request" }).waitFor()
  hasBrowser = true
  await pay.click({ noWaitAfter: true })
  await expect.poll(() => opened, { timeout: 30_000 }).toHaveLength(1)
  await page.locator('[data-tavro-pay-sheet]').waitFor({ state: 'detached' })
  expect(questions).toEqual([])
})

it('lets somebody who stays for an unsaved file go on in the pay sheet', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  await openFile(page, 'harbour/src/berths/allocate.ts')
  await typeAtTheEnd(page, 'mine')
  await openBilling(page)
  await page.getByRole('button', { name: 'Top up' }).click()
  await chooseMethod(page, HOSTED)
  await page.getByRole('button', { name: '$20', exact: true }).click()
  // Here the page itself leaves for the provider, so the browser asks about the unsaved file.
  // Dismissing means staying, and the sheet has to be usable again. Each handler answers one
  // dialog and is set before the click that causes it.
  page.once('dialog', (dialog) => dialog.dismiss())
  await page.locator('[data-pay-submit]').click({ noWaitAfter: true })
  await page.getByText('Payment verification was not completed.').waitFor()

  // Accepting means leaving, so the same button now leads to the provider's page.
  page.once('dialog', (dialog) => dialog.accept())
  await page.locator('[data-pay-submit]').click({ noWaitAfter: true })
  await page.getByRole('heading', { name: 'Stand-in payment page' }).waitFor()
})

it('says that a purchase was left, goes on with it each time, and celebrates the paid one', async () => {
  const page = await openWorkspace({ path: '/plans?plan=pro-monthly', reducedMotion: 'no-preference' })
  // Each round leaves the purchase in another way: first with the provider's own Cancel button,
  // then by opening the return address with one of two marks for a cancelled checkout.
  for (const hint of ['', 'checkout=cancel', 'canceled=1']) {
    await chooseMethod(page, HOSTED)
    await page.locator('[data-pay-submit]').click()
    const leave = page.getByRole('button', { name: 'Cancel' })
    // The button shows that the provider's page has been reached. The later rounds need this too
    // before they go to the return address.
    await leave.waitFor()
    const address = `${server.url}/settings/billing/return?subscription_invoice_id=i&flow=subscription&${hint}`
    await (hint ? page.goto(address) : leave.click())
    await page.getByText(hint ? 'Checkout was cancelled.' : 'verification was not completed').waitFor()
    // This leads back to the choice of a method, where the next round, or the payment after the
    // loop, begins.
    await page.getByRole('button', { name: 'Continue purchase' }).click()
  }
  await chooseMethod(page, HOSTED)
  await page.locator('[data-pay-submit]').click()
  await page.getByRole('button', { name: 'Pay', exact: true }).click()
  // The meter belongs to the celebration, which has to come even after three purchases that were
  // left.
  await page.locator('[data-meter="cpu"]').waitFor()
})
