/** The checks that every screen has to pass. Each test file has one server and one browser, and runs one of them. */
import type { Browser, Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { people } from '../../dev/server/world/accounts'
import { botIds, bots } from '../../dev/server/world/bots'
import { launchBrowser, startTestServer, type TestServer } from '../support/browser'
import { coveredControls } from '../support/covered-controls'
import { findingsInBothThemes } from '../support/findings'
import type { Dialog } from './dialogs'
import { control, navigate } from './program'
import type { Role, Screen } from './table'
import { openVisitor, unfinishedTexts, type Visitor } from './visitor'

type NamedScreen = Screen & { name: string }

/** Reads without which the router opens no screen. */
const ENTRY_READS = ['/api/v1/users/me', '/api/v1/teams', '/api/v1/teams/*/runtime', '/api/tavro/users/me']
/** Answers that only say that a team has no invite link, or a bot no such platform for this user. */
const NOT_SET_UP = /^(404 .*\/invite-link$|40[34] .*\/channel\/\w+$)/
const RETRY = /^\s*(Retry|Try again)\s*$/i
const STILL_FAILED = /(failed to|could not|couldn't) load/i
const NOTHING_THERE = /^\s*(No |Not connected|Nothing |Empty |Select a bot|\$?0(\.00)?\s*$)/i

let server: TestServer
let browser: Browser

beforeAll(async () => {
  ;[server, browser] = await Promise.all([startTestServer(), launchBrowser()])
  // Tomás manages Atlas, so that every tab and pane opens for a member. On Mira he may only chat and read.
  bots(server.state).get(botIds.atlas)!.grants = [
    { id: 'tomas', userId: people.tomas, permissions: ['manage'] },
  ]
})
afterAll(async () => {
  await browser?.close()
  await server?.close()
})

const pathOf = ({ path }: Screen) => (typeof path === 'string' ? path : path(server))

/** The visible part of a screen: the workspace stays in the page below the settings. */
const seen = (page: Page, { within = 'body' }: Screen, wanted: Locator) =>
  page.locator(within).locator(wanted).and(page.locator(':not([inert] *)')).filter({ visible: true })

function content(page: Page, screen: Screen, shows = screen.shows) {
  return seen(
    page,
    screen,
    typeof shows === 'string' ? page.getByText(shows) : page.locator(shows.selector),
  ).first()
}

/** Goes from screen to screen in one window, as a user would. */
export function checkOpening(screens: NamedScreen[], role: Role, person: string) {
  let regular: Visitor
  beforeAll(async () => {
    regular = await openVisitor(browser, server, person)
  })

  async function visitorFor(screen: Screen) {
    if (!screen.people) return regular
    const guest = await openVisitor(browser, server, screen.people[role] ?? null)
    onTestFinished(() => guest.page.context().close())
    return guest
  }

  const rows = screens.filter((screen) => !screen.people || role in screen.people)
  it.each(rows)(`$name opens for the ${role} without a fault`, async (screen) => {
    const { page, settle, takeComplaints } = await visitorFor(screen)
    if (page.url() === 'about:blank') await page.goto(server.url + pathOf(screen))
    else await navigate(page, pathOf(screen))
    if (screen.open) await settle()
    await screen.open?.(page, server)
    await content(page, screen, (role === 'member' && screen.showsMember) || screen.shows).waitFor()
    await settle()

    expect.soft(await unfinishedTexts(page)).toEqual([])
    expect.soft(await findingsInBothThemes(page)).toEqual([])
    for (const width of [1280, 800]) expect.soft(await coveredControls(page, width)).toEqual([])
    const isFault = (complaint: string) => !NOT_SET_UP.test(complaint) && !screen.refusals?.test(complaint)
    expect.soft(takeComplaints().filter(isFault)).toEqual([])
  })
}

/** Checks that the mouse reaches every control in each dialog, too. */
export function checkDialogs(dialogs: Record<string, Dialog>) {
  let visitor: Visitor
  beforeAll(async () => {
    visitor = await openVisitor(browser, server, 'elena')
  })

  it.each(Object.entries(dialogs))(
    'covers no control in the dialog "%s"',
    async (_name, [path, ...presses]) => {
      const { page, settle } = visitor
      await page.goto(server.url + path)
      for (const name of presses) {
        const wanted = { name, exact: typeof name === 'string' }
        const control = page.getByRole('button', wanted).or(page.getByRole('menuitem', wanted))
        // The workspace stays in the page below the settings. The pointer moves in steps, so that a submenu sees it
        // come.
        await control
          .and(page.locator(':not([inert] *)'))
          .filter({ visible: true })
          .last()
          .click({ steps: 10 })
      }
      await page.locator('[role=dialog], [role=alertdialog]').waitFor()
      await settle()
      for (const width of [1280, 800]) expect.soft(await coveredControls(page, width)).toEqual([])
    },
  )
}

/**
 * Checks each screen with failing reads. It is loaded anew with nothing stored, since old data would hide the failure.
 */
export function checkFailing(screens: NamedScreen[]) {
  let visitor: Visitor
  beforeAll(async () => {
    visitor = await openVisitor(browser, server, 'elena')
    await visitor.page.addInitScript(() => {
      if (window !== top) return
      Object.defineProperty(window, 'indexedDB', { value: undefined })
      localStorage.clear()
      sessionStorage.clear()
    })
  })

  const rows = screens.filter((screen) => !screen.readsNothing)
  it.each(rows)('$name says that it could not read, and recovers by Retry', async (screen) => {
    const { page, settle, takeComplaints } = visitor
    const { failure } = screen
    const retry = seen(page, screen, page.locator('button', { hasText: RETRY }))
    await failReads(screen)
    await page.goto(server.url + pathOf(screen))
    if (screen.open) await settle()
    await screen.open?.(page, server)
    await (failure ? content(page, screen, failure.says) : retry.first()).waitFor()
    await settle()
    expect.soft(await seen(page, screen, page.getByText(NOTHING_THERE)).allInnerTexts()).toEqual([])
    expect.soft(await unfinishedTexts(page)).toEqual([])

    await control(server, 'heal')
    if (failure?.button) await seen(page, screen, page.getByRole('button', { name: failure.button })).click()
    if (failure?.isReadAtVisit) {
      await navigate(page, '/settings/appearance')
      await navigate(page, pathOf(screen))
    }
    await expect
      .poll(async () => {
        // A click by script: a pointer's click would wait for a button that has gone because its screen retried by
        // itself.
        await retry.evaluateAll((buttons: HTMLElement[]) => buttons[0]?.click())
        await settle()
        return { retries: await retry.count(), isShown: await content(page, screen).isVisible() }
      })
      .toEqual({ retries: 0, isShown: true })
    // Toasts don't count, since they may report an earlier failure.
    const failures = seen(page, screen, page.getByText(STILL_FAILED)).and(
      page.locator(':not([data-slot=toaster] *)'),
    )
    await expect.poll(() => failures.allInnerTexts()).toEqual([])
    expect.soft(takeComplaints().filter((complaint) => complaint.startsWith('uncaught'))).toEqual([])
  })
}

async function failReads({ frame = [], alsoReads }: Screen) {
  const times = Number.MAX_SAFE_INTEGER
  await control(server, 'heal')
  // The first fault that matches applies, and one that only waits lets the call through.
  for (const path of [...ENTRY_READS, ...frame])
    await control(server, 'fail', { call: `GET ${path}`, delay: 1, times })
  await control(server, 'fail', { call: 'GET /api/*', times })
  if (alsoReads) await control(server, 'fail', { call: alsoReads, times })
}
