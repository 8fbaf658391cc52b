/** The left column: the inbox, folders, the selection, the bots' order and the way to another team. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { workdirs } from '../dev/server/chat/workdirs'
import { people } from '../dev/server/world/accounts'
import { botIds } from '../dev/server/world/bots'
import { chats, namedChat } from '../dev/server/world/chats'
import { newSession } from '../dev/server/world/session'
import { control, openWorkspace, server } from './support/world'

const ROW = '[data-slot=sidebar-session-row]'
const PATIENT = { timeout: 15_000 }

/**
 * The options are spread last, so a path given by a test replaces the default one.
 */
const open = (options: Parameters<typeof openWorkspace>[0] = {}) =>
  openWorkspace({ path: '/bot/mira', ...options })
/**
 * The text is matched as a substring, so a short title can fit several rows; 'Older chat 1' also
 * fits 'Older chat 10'.
 */
const row = (page: Page, title: string) => page.locator(ROW).filter({ hasText: title })
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const region = (page: Page, name: string) => page.getByRole('region', { name })

it('shows a reply in another bot as row, dot and count, and opens it', async () => {
  const page = await open()
  const inbox = region(page, 'Needs you')
  await inbox.getByRole('listitem').first().waitFor()
  await inbox.getByRole('button', { name: 'Mark all as read' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Mark all as read' }).click()
  // The offer to undo shows that the marking has taken effect. count() on the next line does not
  // wait, so it needs this.
  await button(page, 'Undo').waitFor()
  expect(await button(page, 'Unread sessions in other bots').count()).toBe(0)

  // Everything was read before, so this one reply in another bot must bring every counter to
  // exactly 1.
  await control('attention', { session: 'The lines of the Aurora' })
  await inbox.getByRole('button', { name: 'Needs you 1' }).waitFor()
  await button(page, 'Unread sessions in other bots').click()
  await page.getByRole('menuitem', { name: 'Atlas 1' }).waitFor()
  await page.keyboard.press('Escape')

  await inbox.getByRole('button', { name: 'The lines of the Aurora, Atlas, Reply ready' }).click()
  await page.getByRole('tab', { name: 'The lines of the Aurora', selected: true }).waitFor()
  // Opening the only waiting session empties the inbox, and an empty inbox goes away altogether.
  await inbox.waitFor({ state: 'detached' })
})

it('keeps the rows under the pointer when the first of several is ticked', async () => {
  const page = await open()
  // The distance from the top of the window. boundingBox() gives null for an element that is not
  // visible, and the test then fails here.
  const top = async (name: string) => (await page.getByText(name, { exact: true }).boundingBox())!.y
  const chat = 'What others charge small harbours'
  const chatTop = await top(chat)
  await row(page, 'Night shift').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Select' }).click()
  // Measuring before the selection shows would compare the untouched layout with itself.
  await page.getByText('1 selected').waitFor()
  expect(await top(chat)).toBe(chatTop)

  await page.getByRole('button', { name: 'Files', exact: true }).click()
  const fileTop = await top('press')
  await page.locator('[data-slot=file-tree]').click({ button: 'right', position: { x: 100, y: 400 } })
  await page.getByRole('menuitem', { name: 'Select items' }).click()
  await page.getByRole('checkbox', { name: 'Select brand' }).click()
  await button(page, 'Done selecting').waitFor()
  expect(await top('press')).toBe(fileTop)
})

it('keeps the one that failed selected when several sessions are deleted', async () => {
  const page = await open()
  await row(page, 'Night shift').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Select' }).click()
  // While a selection is on, a click ticks the row, and so does the space bar on the next one: 1 +
  // 1 + 1 makes the three awaited below.
  await row(page, 'Our stand').click()
  await row(page, 'What others charge').press('Space')
  await page.getByText('3 selected').waitFor()

  const { id } = namedChat(server.state, 'Our stand at the port days in Wismar').record
  // The id limits the fault to one session, so the other two deletions go through. It has to be in
  // place before the dialog is confirmed.
  await control('fail', { call: `DELETE /api/tavro/bots/*/sessions/${id}` })
  await button(page, 'Delete').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  // The count falls from 3 to 1 once the deletions are settled, which makes the checks below, some
  // of which do not wait, meaningful.
  await page.getByText('1 selected').waitFor()
  expect(await region(page, 'Notifications').innerText()).toMatch(
    /1 session couldn't be deleted\s+Something went wrong/,
  )
  await page.getByRole('checkbox', { name: 'Our stand', checked: true }).waitFor()
  expect(await row(page, 'Night shift').or(row(page, 'What others charge')).count()).toBe(0)
})

it('makes a folder, keeps a chat in it, and gives the chat back to Recents when it is archived', async () => {
  const page = await open()
  await button(page, 'New folder').click()
  await page.getByRole('dialog').getByLabel('Name').fill('tenders')
  await page.getByText('Sessions will work in /data/tenders').waitFor()
  await page.keyboard.press('Enter')
  await button(page, 'New session in tenders').click()
  await page.locator('[data-workbench-active-panel]').getByRole('textbox').fill('Who bids in Rostock?')
  // Enter is pressed only once the send button is enabled, that is, once the panel is ready to
  // send the text.
  await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')

  const folder = page.getByRole('group', { name: 'tenders' })
  // The match is exact because 'New session in tenders' and 'Actions for tenders' contain the name
  // as well.
  await folder.getByRole('button', { name: 'tenders', exact: true }).click()
  await folder.getByText('Who bids in Rostock?').waitFor()
  expect(await region(page, 'Recents').getByText('Who bids').count()).toBe(0)

  await button(page, 'Actions for tenders').click()
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click()
  await region(page, 'Recents').getByText('Who bids in Rostock?').waitFor()
})

it("shows a colleague's new folder to whoever comes back to the window", async () => {
  const page = await open()
  // The first list has to be on the page before the store changes; otherwise 'Winter' could come
  // with that first read and prove nothing.
  await page.getByRole('group', { name: 'Mails' }).waitFor()
  const mails = [...workdirs(server.state).values()].find(({ name }) => name === 'Mails')!
  workdirs(server.state).set('winter', { ...mails, id: 'winter', name: 'Winter' })
  // Stands in for leaving the window and coming back. The folder was put into the store without an
  // announcement, so this return is the page's cue to read again.
  await page.evaluate(() => ['blur', 'focus'].forEach((type) => window.dispatchEvent(new Event(type))))
  await page.getByRole('group', { name: 'Winter' }).waitFor()
})

it('scrolls through 2,000 sessions in 20 folders, each page once, and stays there when the list is read again', async () => {
  // An existing folder serves as the template, so the new ones differ from it only in id and name.
  const mails = [...workdirs(server.state).values()].find(({ name }) => name === 'Mails')!
  for (let index = 0; index < 20; index++) {
    workdirs(server.state).set(`folder-${index}`, {
      ...mails,
      id: `folder-${index}`,
      name: `Folder ${index}`,
    })
  }
  for (let index = 0; index < 2000; index++) {
    // Each chat is a minute older than the one before, which gives the list one clear order. The
    // remainder by 21 then deals them out: 0 to 19 go to the folders, and 20 gets no folder and
    // lands in Recents, as with chats 20, 41 and so on up to 1994.
    const at = new Date(Date.UTC(2020, 0, 1) - index * 60_000).toISOString()
    const record = newSession(botIds.mira, people.elena, {
      title: `Older chat ${index}`,
      workdir_id: index % 21 === 20 ? undefined : `folder-${index % 21}`,
      created_at: at,
      updated_at: at,
    })
    chats(server.state).set(record.id, { record, turns: [] })
  }
  const page = await open()
  const cursors: string[] = []
  page.on('request', (request) => {
    const cursor = new URL(request.url()).searchParams.get('cursor')
    // The first page is asked for without a cursor, so only the pages after it are collected.
    if (cursor && request.url().includes('/sessions?')) cursors.push(cursor)
  })
  // The anchors keep out the folder's other buttons, whose names contain 'Folder 0' too.
  await button(page, /^Folder 0$/).click()
  await button(page, 'Show more').waitFor()
  // The inbox should be in place before positions are measured, as content that arrives later
  // could shift the rows.
  await region(page, 'Needs you').waitFor()

  const list = page.locator('aside [data-slot=scroll-area-viewport]').first()
  // Runs inside the browser, since a jump may last a single frame and would be missed by calls
  // from outside.
  const jumps = await list.evaluate(async (viewport) => {
    let count = 0
    // scrollTop can be fractional, so the end counts as reached from one pixel away.
    const isAtEnd = () => viewport.scrollTop + viewport.clientHeight >= viewport.scrollHeight - 1
    // The end of what is loaded is not the end of the list: until the last chat of Recents, 1994,
    // is there, the loop stays at the bottom and lets frames pass while the next page loads.
    while (!isAtEnd() || !viewport.textContent!.includes('Older chat 1994')) {
      viewport.scrollTop += 120
      const mark = viewport.querySelector('[aria-label=Recents]')!
      // Taken after the loop's own scroll step, so a different value one frame later means that
      // something above the heading changed its height.
      const top = mark.getBoundingClientRect().top
      await new Promise(requestAnimationFrame)
      if (mark.getBoundingClientRect().top !== top) count++
    }
    return count
  })
  const titles = await region(page, 'Recents').locator(ROW).filter({ hasText: 'Older' }).allTextContents()
  // Of 2,000 chats, 95 have the remainder 20, the last being 94 * 21 + 20 = 1994. Comparing the
  // whole array also rules out gaps, doubles and a wrong order.
  expect(titles.map((title) => title.trim())).toEqual(
    Array.from({ length: 95 }, (_, index) => `Older chat ${index * 21 + 20}`),
  )
  expect(jumps).toBe(0)
  // A set, so this counts different cursors. It polls because the last request may still be on its
  // way when the scrolling ends.
  await expect.poll(() => new Set(cursors).size).toBe(40)

  const offset = await list.evaluate(({ scrollTop }) => scrollTop)
  // A second window on the same server starts a chat, which makes the first window's list change
  // while it is scrolled down.
  const other = await open()
  await other.locator('[data-workbench-active-panel]').getByRole('textbox').fill('From the other window')
  await other.locator('.send-button:enabled').waitFor()
  await other.keyboard.press('Enter')
  await row(page, 'From the other window').waitFor()
  expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBe(offset)
}, 90_000)

it('never calls a list empty that it could not load', async () => {
  // The high number of times keeps retries failing as well, until 'heal' ends the fault.
  await control('fail', { call: 'GET /api/tavro/bots/*/sessions', status: 503, times: 100 })
  const page = await open()
  await region(page, 'Notifications').getByText(/./).first().waitFor()
  await region(page, 'Recents').getByText('Failed to load conversations').waitFor()
  // count() does not wait, so it comes after the error is on the page; earlier it would pass on a
  // list still loading.
  expect(await page.getByText('No sessions yet').count()).toBe(0)
  await control('heal')
  await row(page, 'Night shift').waitFor()
})

// The second fault is a success by its status but has no body, so looking at the status alone
// would not reveal it.
it.each([{ status: 503 }, { status: 200, body: '' }])(
  'says in the switcher that %o gave no bots, and names the bot once there are some',
  async (fault) => {
    await control('fail', { call: 'GET /api/tavro/bots', times: 100, ...fault })
    const page = await open({ path: '/' })
    await button(page, /^Switch bot:.*Failed to load/).waitFor()
    await control('heal')
    await button(page, 'Switch bot: Mira').waitFor()
  },
)

it('shows the chats by itself once a server that answered nothing is well again', async () => {
  await control('fail', { call: 'GET /api/tavro/*', status: 500, times: 1000 })
  const page = await open()
  await page.getByText('Couldn’t load this bot').waitFor()
  await control('heal')
  await row(page, 'Night shift').waitFor()
})

it('keeps the order into which the bots were dragged, without choosing one', async () => {
  const page = await open()
  // Joins the texts of the menu and picks out the names in the order shown. With no menu yet,
  // match() gives null and the poll goes on.
  const names = async () =>
    (await page.getByRole('menuitem').allInnerTexts()).join().match(/Mira|Atlas|Juno|Pico/g)
  await button(page, 'Switch bot: Mira').click()
  await page.getByRole('menuitem', { name: 'Juno' }).hover()
  await page.mouse.down()
  // Moves in five steps, so the page sees a drag under way and not one leap. The target near the
  // top of the window puts Juno first.
  await page.mouse.move(600, 10, { steps: 5 })
  await page.mouse.up()
  // After a reload the order can no longer come from what the page had in memory. The switcher
  // still has to say Mira, which shows that the drop did not choose Juno.
  await page.reload()
  await button(page, 'Switch bot: Mira').click()
  await expect.poll(names, PATIENT).toEqual(['Juno', 'Mira', 'Atlas', 'Pico'])
})

it('shows nothing of the former team after a switch, not for one frame', async () => {
  await control('team', {
    team: 'fjord-lab',
    runtime: 'READY',
    role: { user: 'elena', role: 'TEAM_ROLE_MEMBER' },
  })
  // Animations are left on, so that a piece of the former team that lingers in a transition would
  // be caught.
  const page = await open({ reducedMotion: 'no-preference' })
  await row(page, 'Night shift').click()
  await region(page, 'Needs you').waitFor()
  await button(page, 'Open account and team menu').click()
  await page.getByRole('menuitem', { name: 'Usage 64% left' }).waitFor()
  await page.getByRole('menuitem', { name: 'Upgrade to Pro' }).waitFor()
  await page.getByRole('menuitem', { name: 'Northwind' }).click()
  // Slows the new team's list of bots by 300 ms, which leaves a gap of many frames in which old
  // content could show.
  await control('fail', { call: 'GET /api/tavro/bots', delay: 300, times: 5 })

  const leftovers = await page.evaluateHandle(() => {
    const found = new Set<string>()
    function look() {
      // innerText holds only what is rendered. A frame without any trace adds 'nothing', so the
      // final ['nothing'] proves both that frames were looked at and that each was free of the old
      // names.
      found.add(document.body.innerText.match(/Mira|Atlas|Pico|Night shift|Mails|64%/)?.[0] ?? 'nothing')
      requestAnimationFrame(look)
    }
    // Set up before the click and in the capture phase, so watching starts with the first frame
    // after the choice, whatever the menu does with the event.
    addEventListener('click', () => requestAnimationFrame(look), { capture: true, once: true })
    return found
  })
  const answer = page.waitForResponse('**/api/tavro/bots*')
  await page.getByRole('menuitem', { name: 'Fjord Lab' }).click()
  await answer
  await page.waitForURL((url) => !url.pathname.includes('mira'))
  expect(await leftovers.evaluate((found) => [...found])).toEqual(['nothing'])
})

it('finds a session from the sheet of a narrow window', async () => {
  const page = await open({ viewport: { width: 420, height: 760 } })
  await button(page, 'Open navigation').click()
  await row(page, 'Night shift').waitFor()
  await button(page, 'Search conversations').click()
  const field = page.getByRole('textbox', { name: 'Search conversations' })
  // The field matches only while it has the focus, so this also checks that opening the search put
  // it there. The capitals check that case is ignored.
  await field.and(page.locator(':focus')).fill('PORT DAYS')
  await field.click()
  await page.getByRole('dialog').getByText('Our stand at the port days in Wismar').click()
  await page.getByRole('heading', { name: 'Our stand at the port days in Wismar', level: 1 }).waitFor()
})

it('finds a session that "Recents" has not loaded yet, and calls none missing before it has looked', async () => {
  for (let index = 0; index < 150; index++) {
    const at = new Date(Date.UTC(2020, 0, 1) - index * 60_000).toISOString()
    // The wanted chat is the oldest of the 150, far down the list. Its title has a no-break space,
    // while the search below types a plain one in lower case.
    const title = index === 149 ? 'The Kieler\u00a0Woche' : `Older chat ${index}`
    const record = newSession(botIds.mira, people.elena, { title, created_at: at, updated_at: at })
    chats(server.state).set(record.id, { record, turns: [] })
  }
  const page = await open()
  await row(page, 'Older chat 1').first().waitFor()
  const search = async () => {
    await button(page, 'Search conversations').click()
    // Types at the keyboard without naming a field, so the search has to take the focus by itself.
    await page.keyboard.type('kieler woche')
  }
  const dialog = page.getByRole('dialog')
  const call = 'GET /api/tavro/bots/*/sessions'
  await control('fail', { call, status: 503 })
  await search()
  await dialog.getByText('Failed to load conversations').first().waitFor()
  await page.keyboard.press('Escape')

  // Holds the answer back until 'release', so the loading state can be checked without a race.
  await control('fail', { call, delay: 'release' })
  await search()
  await dialog.getByText('Loading...').first().waitFor()
  await control('release')
  await dialog.getByRole('button', { name: 'The Kieler Woche' }).click()
  await page.getByRole('tab', { name: 'The Kieler Woche', selected: true }).waitFor()
})
