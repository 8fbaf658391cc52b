/** Paying, from the button to the server's books. `dev/payment-kit` plays the rare orders of events. */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { startTestShell } from './shell/support'
import { PAGE_FOLDER } from './support/browser'
import { browser, control, openWorkspace, server } from './support/world'

/**
 * Called without options, `books` reports the state. Amounts are in the currency's smallest unit,
 * so $20.00 is 2000. `toMatchObject` also compares the length of an array, so a list with one
 * entry below proves that there was one charge and no second.
 */
const charged = async () => (await control('books')).charges

async function chooseMethod(page: Page, name: RegExp) {
  await page.locator('[data-pay-method-trigger]').click()
  await page.getByRole('radio', { name }).click()
}

/** The server handles the next such calls, but their answers get lost. */
const loseAnswers = (page: Page, url: string, times: number) =>
  page.route(
    url,
    async (route) => {
      // The request reaches the server and is carried out there. The page sees only a broken
      // connection and can't know whether it was charged.
      await route.fetch()
      await route.abort()
    },
    { times },
  )

/**
 * Without a method the one that the sheet has preselected is used.
 */
async function topUp(page: Page, amount: number, method?: RegExp) {
  await page.getByRole('button', { name: 'Top up' }).click()
  if (method) await chooseMethod(page, method)
  await page.getByRole('spinbutton').fill(String(amount))
  // Waiting for the enabled button with the amount on it keeps the click from coming before the
  // sheet has taken in the number.
  await page.locator('[data-pay-submit]:enabled', { hasText: `$${amount}.00` }).click()
}

it('subscribes with a promotion code, after a declined card with another, up to the confetti', async () => {
  await control('books', { situation: 'free' })
  const page = await openWorkspace({ path: '/plans?plan=go-monthly', reducedMotion: 'no-preference' })
  await page.getByRole('button', { name: 'Add promotion code' }).click()
  await page.getByLabel('Enter promotion code').fill('NOPE')
  // The rejected code has to be reported before the valid one is typed over it.
  await page.getByText('Invalid or expired promotion code').waitFor()
  await page.getByLabel('Enter promotion code').fill('HARBOUR25')
  await page.getByRole('button', { name: 'Continue to payment · $15.00' }).click()

  await page.getByLabel('Card number').fill('4000 0000 0000 9995')
  await page.getByRole('button', { name: 'Pay now' }).click()
  await page.getByText('Insufficient balance').waitFor()
  // The declined card must leave no trace in the books, so that the charge at the end can come
  // only from the second card.
  expect(await charged()).toEqual([])

  // The confetti is gone again after a moment, which a busy computer could miss.
  await page.evaluate(() => {
    // The observer is set up before the payment and leaves a lasting mark on the body. The locator
    // further down needs that mark and the raised meter together.
    new MutationObserver(() => {
      if (document.querySelector('[data-confetti]')) document.body.dataset.sawConfetti = ''
    }).observe(document.body, { childList: true })
  })
  await page.getByLabel('Card number').fill('5555 5555 5555 4444')
  await page.getByRole('button', { name: 'Pay now' }).click()
  await page.locator('body[data-saw-confetti] [data-meter="cpu"]', { hasText: '+12' }).waitFor()
  expect(await charged()).toMatchObject([{ kind: 'subscription_initial', amount: 1500 }])
})

// The currencies differ in their decimals: the yen has none, so 1999 is charged as 1999, and the
// dinar has three, so 1.005 becomes 1005. Code that assumed two would fail both.
it.for([
  { language: 'ja', currency: 'JPY', typed: '1999', shown: '1,999', amount: 1999 },
  { language: 'zh', currency: 'KWD', typed: '1.005', shown: '1.005', amount: 1005 },
])(
  'charges the $currency that the button names, in $language',
  async ({ language, currency, typed, shown, amount }) => {
    await control('books', { situation: 'paid', currency })
    const page = await openWorkspace({ path: '/settings/billing', locale: language })
    await page.getByRole('button', { name: language === 'ja' ? 'チャージ' : '充值', exact: true }).click()
    await page.getByRole('spinbutton').fill(typed)
    // The second click of the pair must not start a second charge.
    await page.locator('[data-topup-submit]', { hasText: shown }).dblclick()
    await page.locator('[data-tavro-pay-sheet]').waitFor({ state: 'detached' })
    expect(await charged()).toMatchObject([{ kind: 'wallet_topup', amount }])
  },
)

it('charges a top-up once when no try got an answer, and the same follows after a reload', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  // The browser repeats a call itself when its connection breaks.
  await loseAnswers(page, '**/wallet/topup', 2)
  await topUp(page, 20)
  await page.getByText('$20.00 may have been charged').waitFor()

  await page.reload()
  // The lost answers are used up by now, so this call gets its answer. It asks for the same amount
  // again and has to be recognized as the same purchase: the books show one charge although the
  // server was called more than once.
  await topUp(page, 20)
  await page.getByText('Payment received.').waitFor()
  expect(await charged()).toMatchObject([{ amount: 2000 }])
})

it('charges a top-up once when the page is reloaded while the server is at it, and the same follows', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  await control('fail', { call: 'POST /api/v1/finance/wallet/topup', delay: 3000 })
  // The page is reloaded only when the request is known to be sent; earlier, there would be
  // nothing to repeat.
  const sent = page.waitForRequest('**/wallet/topup')
  await topUp(page, 20)
  await sent
  await page.reload()
  await topUp(page, 20)
  await page.getByText('Payment received.').waitFor()
  // The delay of the first call has surely passed after this. A second charge that came late would
  // then be in the books.
  await page.waitForTimeout(3000)
  expect(await charged()).toMatchObject([{ amount: 2000 }])
})

it('takes back that a payment is still processing once it has told how it ended', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  // The delay leaves time to close the sheet while the confirmation is still under way.
  await control('fail', { call: 'POST /api/v1/stand-in-provider/confirm', delay: 1500 })
  await topUp(page, 20, /Stripe/)
  const sent = page.waitForRequest('**/stand-in-provider/confirm')
  await page.getByRole('button', { name: 'Pay now' }).click()
  await sent
  await page.keyboard.press('Escape')
  const earlier = page.getByText('Your payment is still processing.')
  // Under the pointer it would stay for good.
  await earlier.hover()
  await page.getByText('Payment received.').waitFor()
  await earlier.waitFor({ state: 'detached' })
  expect(await charged()).toMatchObject([{ amount: 2000 }])
})

it('sells another top-up at once after one that was cancelled on its page', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  await topUp(page, 25, /Airwallex payment page/)
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByText('Payment verification was not completed.').waitFor()
  await page.getByRole('button', { name: 'Billing' }).click()
  // The first purchase was never paid, so it must not block this one or be charged along with it:
  // the books hold only the 5000.
  await topUp(page, 50)
  await page.getByText('Payment received.').waitFor()
  expect(await charged()).toMatchObject([{ amount: 5000 }])
})

it('pays from the desktop window on a page in the browser, and shows the result on coming back', async () => {
  const shell = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER })
  // The shell is closed even if the test fails halfway.
  onTestFinished(() => shell.close())
  const { page } = shell
  await page.getByRole('button', { name: 'Google' }).waitFor()
  // The sign-in is sent from within the window, so the session belongs to it. The reload makes the
  // page take it up.
  await page.evaluate(async () => {
    const body = JSON.stringify({ email: 'elena@northwind.test', password: 'northwind' })
    await fetch('/api/v1/auth/login', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body,
    })
  })
  await page.reload()
  await page.getByText('Elena Krüger').first().click()
  await page.getByRole('menuitem', { name: 'Settings' }).click()
  await page.getByText('Billing', { exact: true }).click()
  await page.getByRole('button', { name: 'Top up' }).click()
  await chooseMethod(page, /Airwallex payment page/)
  await page.getByRole('button', { name: '$20', exact: true }).click()
  // The payment page opens outside the window, so the click doesn't wait for a navigation here.
  await page.getByRole('button', { name: 'Continue to payment · $20.00' }).click({ noWaitAfter: true })
  await expect.poll(() => shell.opened, { timeout: 30_000 }).toHaveLength(1)
  await page.locator('[data-tavro-pay-sheet]').waitFor({ state: 'detached' })

  // The event stands for the user's return to the window, which makes the page ask how the payment
  // went.
  const focusWindow = () => page.evaluate(() => window.dispatchEvent(new Event('focus')))
  // The first return comes before anything is paid and has to say so. The purchase must stay open,
  // though, for the second return to find it paid.
  await focusWindow()
  await page.getByText('Payment verification was not completed').waitFor()

  const outside = await browser.newPage()
  await outside.goto(shell.opened[0]!)
  // The wait begins before the click, or a quick redirect could be missed. Only after it can the
  // window find a result.
  const sentBack = outside.waitForRequest(`${server.url}/settings/billing/return?**`)
  await outside.getByRole('button', { name: 'Pay' }).click()
  await sentBack

  await focusWindow()
  await page.getByText('Payment received. Your balance has been updated.').waitFor()
  expect(await charged()).toMatchObject([{ kind: 'wallet_topup', amount: 2000 }])
})
