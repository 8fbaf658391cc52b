/** A user's window, and everything that goes wrong in it. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser, Page, Request } from 'playwright-core'
import { expect } from 'vitest'
import type { TestServer } from '../support/browser'

export type Visitor = Awaited<ReturnType<typeof openVisitor>>

/** Opens an empty window of a signed-in user, or of nobody. */
export async function openVisitor(browser: Browser, server: TestServer, person: string | null) {
  const context = await browser.newContext({
    viewport: { width: 1280, height: 800 },
    locale: 'en-US',
    reducedMotion: 'reduce',
  })
  if (person) {
    const data = { email: `${person}@northwind.test`, password: server.state.options.password }
    await context.request.post(`${server.url}/api/v1/auth/login`, { data, failOnStatusCode: true })
  }
  const page = await context.newPage()
  // Vendors' logos come from the internet, which a test can't count on.
  const isOurs = (address: string) => address.startsWith(server.url)
  const complaints: string[] = []
  const unanswered = new Set<Request>()
  page.on('request', (request) => {
    if (isOurs(request.url())) unanswered.add(request)
  })
  page.on('requestfailed', (request) => unanswered.delete(request))
  page.on('domcontentloaded', () => unanswered.clear())
  page.on('response', (response) => {
    unanswered.delete(response.request())
    if (isOurs(response.url()) && response.status() >= 400)
      complaints.push(`${response.status()} ${new URL(response.url()).pathname}`)
  })
  page.on('pageerror', (error) => complaints.push(`uncaught ${error.message}`))
  page.on('console', (message) => {
    // The browser also logs each refusal, which is in the list already.
    const isAboutLoading = message.text().startsWith('Failed to load resource')
    if (message.type() === 'error' && !isAboutLoading) complaints.push(`console ${message.text()}`)
  })

  async function isBusy() {
    const isMoving = await page.evaluate(async () => {
      await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))
      return document
        .getAnimations()
        .some(
          ({ playState, effect }) =>
            playState === 'running' && effect?.getComputedTiming().endTime !== Infinity,
        )
    })
    return isMoving || unanswered.size > 0
  }

  return {
    page,
    /** What went wrong since the last call. */
    takeComplaints: () => complaints.splice(0),
    /** Waits until every request is answered and the result is drawn. */
    settle: () => expect.poll(async () => (await isBusy()) || (await isBusy())).toBe(false),
  }
}

const catalogs = join(import.meta.dirname, '../../web/src/i18n/locales/en')
const namespaces = readdirSync(catalogs).flatMap((file) => /^(\w+)\.json$/.exec(file)?.[1] ?? [])
const UNFINISHED = new RegExp(
  `(?<![\\w/.-])(${namespaces.join('|')})\\.[a-z][\\w.]*|\\{[a-z]\\w*\\}|\\b(undefined|NaN|Invalid Date)\\b|\\[object \\w+`,
  'g',
)

/** Catalog keys, unfilled places and missing values in what the page says, also to a screen reader. */
export async function unfinishedTexts(page: Page) {
  const said = await page.evaluate(() => [
    document.title,
    document.body.innerText,
    ...['aria-label', 'title', 'placeholder', 'alt'].flatMap((name) =>
      [...document.querySelectorAll(`[${name}]`)].map((element) => element.getAttribute(name)),
    ),
  ])
  return said.join('\n').match(UNFINISHED) ?? []
}
