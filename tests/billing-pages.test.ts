/*
 * Drives the plans, billing, invoice and usage pages in a browser, against a test server whose
 * books and faults are set through `control`. A typical test prepares the server's state, opens a
 * page, acts as a user would and waits for a text. Such a wait is also an assertion, because a
 * text that doesn't appear fails the test by timeout. What the screen can't prove is checked in
 * the list of requests that `watchBilling` collects or in the server's books. A fault has to be
 * set before the click whose call it should hit, and whatever `count()` or `allInnerTexts()` reads
 * needs a wait before it, as these return at once.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button } from './support/locators'
import { control, openWorkspace } from './support/world'

/**
 * Without `exact`, Playwright accepts the name as a part of a longer one and in either case, so
 * "Go" or "Pro" could find more than one region.
 */
const plan = (page: Page, name: string) => page.getByRole('region', { name, exact: true })

/** Collects the billing calls that change something, and those that the server refuses, from now on. */
function watchBilling(page: Page) {
  // The listeners go on filling this same object after it is returned, so a test reads it at the
  // end and needs no further call. The listeners belong to the page and outlast its navigations.
  const seen = { changes: [] as string[], refusals: [] as string[] }
  const isBilling = (url: string) => /\/api\/v1\/(finance|subscription|llm)\//.test(url)
  page.on('request', (request) => {
    // A POST whose URL ends in `:preview` passes as a read. The test looks at the very end of the
    // URL, so the same call with a query string would count as a change.
    const isChange = request.method() !== 'GET' && !request.url().endsWith(':preview')
    if (isChange && isBilling(request.url())) seen.changes.push(request.url())
  })
  page.on('response', (answer) => {
    // Just 403 counts as a refusal; a 503 or a 404 leaves the list as it is.
    if (answer.status() === 403 && isBilling(answer.url())) seen.refusals.push(answer.url())
  })
  return seen
}

/**
 * Resolves the path against the current address, which keeps the server's origin and replaces path
 * and query. It is a full page load, so the app starts anew with the plan named in the link.
 */
const goTo = (page: Page, path: string) => page.goto(new URL(path, page.url()).href)

it('lets no link change a plan, and undoes a scheduled change on a click', async () => {
  // The Kuwaiti dinar has three decimal places, so 307.550 and 6.125 below would come out
  // differently from code that assumes hundredths.
  await control('books', { situation: 'changing', currency: 'KWD' })
  const page = await openWorkspace({ path: '/plans?plan=free', locale: 'en-US' })
  const seen = watchBilling(page)
  await page.getByRole('dialog', { name: 'Cancel auto-renewal?' }).waitFor()
  // The dialog that a link opens must put the focus on the button that changes nothing. The
  // anchors keep a longer label such as "Cancel auto-renewal" from matching.
  await page.locator('button:focus', { hasText: /^\s*Cancel\s*$/ }).waitFor()

  await goTo(page, '/plans?plan=pro-yearly')
  await page
    .getByRole('dialog')
    .getByText(/307\.550/)
    .first()
    .waitFor()

  await goTo(page, '/plans?plan=go-monthly')
  await plan(page, 'Go')
    .getByText(/KWD\s6\.125/)
    .waitFor()
  await plan(page, 'Go').getByText('Scheduled', { exact: true }).waitFor()
  // Three links have been opened by now. The empty list here shows that the one entry expected
  // below comes from the click on the undo button.
  expect(seen.changes).toEqual([])

  await button(page, 'Undo scheduled change').click()
  await button(plan(page, 'Go'), 'Downgrade').waitFor()
  expect(seen.changes).toEqual([expect.stringContaining('scheduled-change:cancel')])
})

it('subscribes by a link after the plan known from the last visit has ended', async () => {
  const page = await openWorkspace({ path: '/plans' })
  // The button shows that the page has read the current plan; leaving earlier could leave nothing
  // saved to be outdated later.
  await button(plan(page, 'Pro'), 'Upgrade').waitFor()
  // What is known is saved after a second.
  await page.waitForTimeout(2000)
  // The plan ends on the server while the browser still holds the old one, so the next load starts
  // from outdated knowledge and has to correct it.
  await control('books', { situation: 'free' })
  await goTo(page, '/plans?plan=go-monthly')
  // With `trial`, Playwright waits until the button could be clicked but doesn't click, so no
  // payment starts.
  await button(page.getByRole('dialog'), /^Continue to payment · \$20/).click({ trial: true })
})

it('turns a purchase into a change of plan when somebody else has subscribed the team meanwhile', async () => {
  await control('books', { situation: 'free', cards: ['4242'] })
  // Takes a page of its own up to the point of paying and returns once the pay button is enabled,
  // with the payment still to be confirmed.
  const choose = async (name: string) => {
    const page = await openWorkspace({ path: '/plans' })
    await button(plan(page, name), 'Subscribe').click()
    const pay = page.locator('[data-pay-submit]:enabled')
    await pay.waitFor()
    return { page, pay }
  }
  // Both purchases must be ready before either is paid, so that the later one still rests on a
  // team without a subscription.
  const [late, early] = await Promise.all([choose('Go'), choose('Pro')])
  await early.pay.click()
  // The sheet's removal marks the end of the first purchase. Without this wait the two payments
  // would race, and the second might not meet a subscribed team.
  await early.page.locator('[data-tavro-pay-sheet]').waitFor({ state: 'detached' })
  await late.pay.click()
  await late.page.getByRole('dialog').getByText('Switch to Go', { exact: true }).waitFor()
})

it('shows a member the figures, and no control that the server would refuse', async () => {
  // The yen has no smaller unit: an amount wrongly divided by 100 would turn ¥14,800 into ¥148.
  await control('books', { situation: 'past-due', currency: 'JPY' })
  const page = await openWorkspace({
    email: 'tomas@northwind.test',
    path: '/plans?plan=pro-monthly',
    locale: 'en-US',
  })
  const seen = watchBilling(page)
  // Once the notice is there, the page knows the member's role; the count of enabled buttons below
  // would otherwise be taken too early.
  await page.locator('[data-plans-readonly-notice]').waitFor()
  await plan(page, 'Pro').getByText('¥14,800').waitFor()
  expect(await page.getByRole('region').locator('button:enabled').count()).toBe(0)

  await goTo(page, '/settings/billing')
  await page.getByText('Subscription payment past due').waitFor()
  await page.getByText('¥2,980/mo').waitFor()
  await button(page, 'Balance details').waitFor()
  // Climbs from the heading to its enclosing header and takes that element's parent, so the list
  // below covers the page's content and leaves out controls beyond it.
  const content = page
    .getByRole('heading', { name: 'Billing', exact: true })
    .locator('xpath=ancestor::header/..')
  // The whole list is compared, so one more button, link or input fails the test. An input would
  // show up as an empty text.
  expect(await content.locator('button, a, input').allInnerTexts()).toEqual([
    expect.stringMatching(/^(Upgrade|Change) plan$/),
    'View grants',
    'Balance details',
  ])

  await button(page, 'Balance details').click()
  await page.getByRole('radio', { name: 'Top-ups' }).click()
  await page.getByRole('row', { name: /Invoice INV-\d+ \+¥5,000/ }).waitFor()
  expect(await page.getByRole('table').getByRole('button').count()).toBe(0)

  await goTo(page, '/settings/billing/invoices/INV-1001')
  await page.getByText('Only workspace owners or admins can do this').waitFor()
  // Hiding an error is not enough: the page must not even send a request that is answered with
  // 403.
  expect(seen).toEqual({ changes: [], refusals: [] })
})

it('cancels and resumes the renewal, and changes the payment methods', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  const dialog = page.getByRole('dialog')
  await button(page, 'Cancel renewal').click()
  // Set once the dialog is open, so it hits the confirmation. The dialog must survive the failure,
  // because the second click on the same button is to succeed.
  await control('fail', { call: 'POST /api/v1/subscription/billing/subscriptions/*', status: 503 })
  await button(dialog, 'Cancel renewal').click()
  await dialog.getByRole('alert').waitFor()
  await button(dialog, 'Cancel renewal').click()
  await page.getByText("Won't renew at the end of this period").waitFor()
  await button(page, 'Resume renewal').click()
  await button(dialog, 'Resume renewal').click()
  await page.getByText(/Next renewal on/).waitFor()

  const method = (last4: string) => page.locator('[data-payment-method]', { hasText: last4 })
  await button(method('4444'), /^Set default/).click()
  await method('4444').getByText('Default', { exact: true }).waitFor()
  await button(method('4242'), /^Delete/).click()
  await button(dialog.or(page.getByRole('alertdialog')), 'Delete').click()
  await method('4242').waitFor({ state: 'detached' })
})

it('takes a change for made when only its answer was lost, and never offers to take it back', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  const dialog = page.getByRole('dialog').or(page.getByRole('alertdialog'))
  // The server carries out the call and the connection breaks before the answer arrives. The page
  // must then report success, as the messages awaited below show, instead of an error for
  // something that has been done.
  const loseAnswer = (call: string) => control('fail', { call: `${call}*`, drop: 'after' })
  await button(page, 'Cancel renewal').click()
  await loseAnswer('POST /api/v1/subscription/billing/subscriptions/')
  await button(dialog, 'Cancel renewal').click()
  await page.getByText('Auto-renewal has been cancelled.').waitFor()
  await dialog.waitFor({ state: 'detached' })

  const method = (last4: string) => page.locator('[data-payment-method]', { hasText: last4 })
  await loseAnswer('POST /api/v1/finance/payment-methods/')
  await button(method('4444'), /^Set default/).click()
  await page.getByText('Default payment method updated.').waitFor()
  await loseAnswer('DELETE /api/v1/finance/payment-methods/')
  await button(method('4242'), /^Delete/).click()
  await button(dialog, 'Delete').click()
  await page.getByText('Payment method removed.').waitFor()

  await loseAnswer('PUT /api/v1/llm/billing-settings')
  await page.getByRole('switch', { name: /overage/ }).click()
  await page.getByText('Billing policy updated').waitFor()
})

it('corrects the buyer of an invoice, and prints a long one on A4 pages', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  await page.route('**/document', async (route) => {
    const document = await (await route.fetch()).json()
    await route.fulfill({ json: { ...document, lines: Array(36).fill(document.lines[0]) } })
  })
  await page.getByRole('link', { name: 'INV-1013', exact: true }).click()
  await page.waitForURL('**/invoices/INV-1013')
  await button(page, 'Edit billing details').click()
  await page.getByLabel('Company or legal name').fill('Northwind Rail B.V.')
  await control('fail', { call: 'PATCH /api/v1/finance/invoices/*', status: 503 })
  // Submits from the field by keyboard. After the 503 the same key is pressed again without a
  // click, so the focus and the typed name must both have stayed.
  await page.keyboard.press('Enter')
  await page.getByText('Request ID').waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('Northwind Rail B.V.').waitFor()

  // Latin-1 maps each byte to one character, so the binary file can be searched as text.
  // `preferCSSPageSize` takes the paper size from the page's own styles; Playwright would
  // otherwise print on Letter.
  const pdf = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
  // A4 measures about 595.28 by 841.89 points, and the pattern leaves room for rounding. Letter,
  // at 612 by 792, wouldn't match. One box is expected for each of three pages.
  expect(pdf.match(/\/MediaBox \[0 0 59[45][.\d]* 84[12][.\d]*\]/g)).toHaveLength(3)

  await button(page, 'Back to billing').click()
  await page.getByText('Northwind Rail B.V.').waitFor()
})

it('keeps the filters of the usage page in its address, and out of the address of other pages', async () => {
  const page = await openWorkspace({ path: '/settings/usage' })
  const query = () => Object.fromEntries(new URL(page.url()).searchParams)
  await page.getByRole('button', { name: 'Time Range: Last 7 Days' }).click()
  await button(page, 'Last 30 Days').click()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /page 2/i }).click()
  await page.getByText(/^21-40 \/ \d+$/).waitFor()
  await page.waitForURL(/rpage=2/)

  await page.getByRole('combobox', { name: 'Session Type' }).click()
  await page.getByRole('option', { name: 'Memory' }).click()
  // A new filter must lead back to page 1, since the shorter list may have no page 2.
  await page.waitForURL(/rpage=1/)
  await page.getByText(/^1-\d+ \/ \d+$/).waitFor()
  const chosen = query()
  expect(chosen).toMatchObject({ type: 'memory', bot: expect.any(String), from: expect.any(String) })

  await page.getByText('Billing', { exact: true }).click()
  // The pattern has to match the whole address, so filters left behind as a query string would
  // fail here.
  await page.waitForURL('**/settings/billing')
  await page.getByText('Usage', { exact: true }).click()
  await page.waitForURL(/usage.*type=memory/)
  // The page number need not survive the detour. Setting it to "1" on this side makes the
  // comparison hold whether the address has another number or none.
  expect({ ...query(), rpage: '1' }).toEqual(chosen)
})

it('shows a failed read in place of the figures before it, and goes on with the top-up that is open', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  const balance = page.locator('[data-wallet-balance]')
  await page.getByRole('link', { name: 'INV-1013', exact: true }).waitFor()
  await button(page, 'Top up').click()
  await page.getByRole('spinbutton').fill('20')

  // So many repetitions cover retries and refreshes too, so no read succeeds until `heal`.
  // Payments use other methods and still go through.
  await control('fail', { call: 'GET /api/v1/*', times: 999 })
  // The figures are read again when the window comes back after two seconds.
  await page.waitForTimeout(2000)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByText('Failed to load billing data').first().waitFor()
  await balance.waitFor({ state: 'hidden' })
  await page.locator('[data-pay-submit]:enabled', { hasText: '$20.00' }).click()
  await page.getByText('Payment received.').waitFor()
  // Amounts are in cents: the 20 typed above becomes 2000. `toMatchObject` compares the length of
  // arrays, so a second charge would fail.
  expect(await control('books')).toMatchObject({ charges: [{ amount: 2000 }] })

  await control('heal')
  await balance.waitFor()
})

it('tells what became of a change whose page was left meanwhile', async () => {
  const page = await openWorkspace({ path: '/settings/billing' })
  const dialog = page.getByRole('dialog')
  const confirmAndLeave = async (call: string, fault: object) => {
    // The delay holds the answer for a second, so the page is left while the call is still under
    // way.
    await control('fail', { call, delay: 1000, ...fault })
    await button(dialog, /^(Cancel renewal|Save)$/).click()
    // Steps back inside the running app. A reload would drop the pending call together with its
    // message.
    await page.evaluate(() => history.back())
    await dialog.waitFor({ state: 'detached' })
  }
  const renewal = 'POST /api/v1/subscription/billing/subscriptions/*'
  // The detour puts a page of the app into the history, so that going back lands on the usage page
  // and not outside.
  await button(page, 'Usage').click()
  await button(page, 'Billing').click()
  await button(page, 'Cancel renewal').click()
  await confirmAndLeave(renewal, { status: 503 })
  await page.getByText('Could not update renewal status').waitFor()
  await button(page, 'Billing').click()
  await button(page, 'Cancel renewal').click()
  // Nine lost answers outlast repeated tries, so the outcome stays unknown and the page has to
  // report the broken connection.
  await confirmAndLeave(renewal, { drop: 'after', times: 9 })
  await page.getByText('Network connection failed').waitFor()
  await button(page, 'Billing').click()
  await button(page, 'Edit').click()
  await confirmAndLeave('PUT /api/v1/finance/billing-profile', { status: 503 })
  await page.getByText('Could not save billing information').waitFor()
})
