/** From a failed reply to a resolved ticket, over a connection that loses answers. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { seriousFindings } from './support/findings'
import { button } from './support/locators'
import { control, openWorkspace } from './support/world'

const DRAWING =
  '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"><script>window.harmed=1</script></svg>'
const FILE = { name: 'screen.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(DRAWING) }

const desk = (page: Page) => page.getByRole('dialog', { name: 'Feedback' })

async function closeDesk(page: Page) {
  await desk(page).getByRole('button', { name: 'Close', exact: true }).click()
  await desk(page).waitFor({ state: 'hidden' })
}

const NO_ANSWER = /Network connection failed/

/**
 * Lets the server store the next upload, but tells the page that it failed. A cut connection wouldn't do: Chromium
 * repeats the request by itself.
 */
const loseNextUpload = (page: Page) =>
  page.evaluate(() => {
    const { fetch } = window
    window.fetch = async (input, init) => {
      const response = await fetch(input, init)
      if (!(init?.body instanceof FormData)) return response
      window.fetch = fetch
      throw new TypeError('Failed to fetch')
    }
  })

it('reports a failed reply once, hears from the staff, answers once and resolves', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await button(page, 'New Chat').first().click()
  await page.getByRole('textbox').fill('fail')
  await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')
  await button(page, 'Report issue').click()
  const subject = await desk(page).getByLabel('Subject').inputValue()
  expect(subject).not.toBe('')

  await desk(page).locator('input[type=file]').setInputFiles(FILE)
  await button(page, 'Preview: screen.svg').click()
  const preview = page.getByRole('dialog', { name: /screen\.svg/ })
  await preview.waitFor()
  await page.keyboard.press('Escape')
  await preview.waitFor({ state: 'hidden' })

  await loseNextUpload(page)
  await button(page, 'Send feedback').click()
  await page.getByText(NO_ANSWER).waitFor()
  await button(page, 'Send feedback').click()
  await page.getByRole('heading', { name: subject }).waitFor()
  await desk(page)
    .getByText(/^#3 · Open/)
    .waitFor()
  await desk(page)
    .getByText(/Bot: Mira/)
    .waitFor()

  await control('staff', {
    body: [
      'Please **try again** <img src=x onerror="window.harmed=1"><script>window.harmed=1</script>',
      '[guide](https://example.com/guide) [script](javascript:window.harmed=1) [file](/data/notes.md)',
      '[port](http://localhost:3000/) ![spy](/api/v1/users/me) <img src="/api/v1/teams"> <a href="/data/a">tag</a>',
    ].join('\n\n'),
    files: [{ name: 'fix\u202e.svg', type: 'image/svg+xml', base64: FILE.buffer.toString('base64') }],
  })
  await button(page, 'History').click()
  await page.keyboard.press('Enter')
  const answer = page.getByRole('article', { name: 'Tavro Support' })
  await answer.getByText('try again').waitFor()
  expect(await answer.getByRole('link').allInnerTexts()).toEqual(['guide'])
  expect(await answer.locator('script, [onerror], img[src^="/api/v1"]').count()).toBe(0)
  expect(await button(page, 'Preview fix.svg').locator('img').getAttribute('src')).toMatch(/^data:/)
  expect(await seriousFindings(page)).toEqual([])

  const reply = page.getByRole('textbox', { name: 'Reply' })
  await reply.fill('It works now')
  await desk(page).locator('input[type=file]').setInputFiles(FILE)
  await loseNextUpload(page)
  await reply.press('Enter')
  // The toast about the ticket may still be there.
  await page.getByText(/send your reply: Network connection failed/).waitFor()
  await reply.press('Enter')
  const replies = page.getByRole('article', { name: 'You' }).filter({ hasText: 'It works now' })
  await replies.waitFor()
  await expect.poll(() => reply.inputValue()).toBe('')

  await button(page, 'Mark as resolved').click()
  await page.getByText(/^You marked this as resolved/).waitFor()
  expect(await replies.count()).toBe(1)
  expect(await page.evaluate(() => Reflect.get(window, 'harmed'))).toBeUndefined()

  await closeDesk(page)
  await button(page, /Elena Krüger/).click()
  await page.getByRole('menuitem', { name: 'Support' }).click()
  await page.getByRole('menuitem', { name: 'Feedback' }).click({ steps: 10 })
  await closeDesk(page)
  await button(page, /Elena Krüger/)
    .and(page.locator(':focus'))
    .waitFor()
})
