/** A schedule from its form to the notice of its run, and what a bot remembers. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { newInput, startRun } from '../dev/server/chat/start'
import { schedulesOf } from '../dev/server/schedules/store'
import { botIds, bots } from '../dev/server/world/bots'
import { chats } from '../dev/server/world/chats'
import { memoryOf } from '../dev/server/world/memories'
import { button } from './support/locators'
import { control, openWorkspace, server } from './support/world'

const combobox = (page: Page, name: string) => page.getByRole('combobox', { name, exact: true })

/**
 * A string matches part of an option's name, regardless of case. Pass a pattern such as `/^Mails/`
 * where several options could contain the text.
 */
async function choose(page: Page, name: string, option: string | RegExp) {
  await combobox(page, name).click()
  await page.getByRole('option', { name: option }).click()
}

// One schedule goes through its whole life here, and each part builds on the state that the one
// before has left: created, edited, switched in list and form, run, and deleted.
it('makes a schedule that opens as it was saved, runs when due and notifies', async () => {
  const page = await openWorkspace({ path: '/bot/mira', timezoneId: 'Europe/Berlin' })
  await button(page, 'Schedule').click()
  await button(page, 'New Task').click()
  await page.getByLabel('Task Name').fill('Tides')
  await choose(page, 'Schedule', 'Weekly')
  await button(page, 'Sun').click()
  await page.getByLabel('Command').fill('High water is at noon.')
  await choose(page, 'Notify me in Tavro', 'After every run')
  await choose(page, 'Folder', /^Mails/)
  // The keys are pressed one by one, so the field itself decides what becomes of the letter. The
  // snapshot below then holds what it made of them.
  await page.getByLabel('Run Limit').pressSequentially('12a')
  const form = page.locator('form', { has: page.getByLabel('Task Name') })
  // The snapshot is cut off before the first Delete or Cancel button, so that the buttons, which
  // may differ between a new and a saved task, stay out of the comparison.
  const fields = async () => (await form.ariaSnapshot()).split(/- button "(?:Delete|Cancel)"/)[0]
  // The time zone and the hint about platforms have to be there before the snapshot is taken, or
  // it would lack texts that the form shows later.
  await page.getByText('Europe/Berlin').waitFor()
  await form.getByText(/not on any platform|Telegram/).waitFor()
  const typed = await fields()

  // The form is left for another tab and found again by going back. Nothing is entered again
  // before Create, so the draft has to survive the detour.
  await button(page, 'Configure platforms').click()
  await page.waitForURL(/tab=channels/)
  await page.goBack()
  await button(page, 'Create').click()
  // One element has to match both locators, so this waits until the Confirm button itself has the
  // focus.
  await button(page, 'Confirm').and(page.locator(':focus')).waitFor()
  const card = page.getByRole('group', { name: 'Tides' })
  await card.getByRole('button', { name: 'Actions' }).click()
  await page.getByRole('menuitem', { name: 'Edit Task' }).click()
  // The form may still be filling in, so the comparison is repeated until it shows the same as
  // before the saving.
  await expect.poll(fields).toBe(typed)
  // Opening the task for editing must reuse its tab and not add a second one.
  expect(await page.getByRole('tab', { name: 'Tides' }).count()).toBe(1)
  // The first round switches the schedule off in the list and waits for the open form to follow,
  // the second switches it on again. The steps below rely on it being on.
  for (const checked of [false, true]) {
    await card.getByRole('switch', { checked: !checked }).click()
    await form.getByRole('switch', { name: 'Enable Task', checked }).waitFor()
  }

  // The list's switch is clicked while the form is being saved.
  const tides = schedulesOf(server.state, bots(server.state).get(botIds.mira)!).find(
    ({ details }) => details.name === 'Tides',
  )
  // Without a status the call is only held back until `release` and then goes through.
  await control('fail', { call: 'PUT /api/tavro/bots/*/schedule/*', delay: 'release' })
  // The wait is set up before the click, as a request that is sent earlier would be missed.
  const isSent = page.waitForRequest((request) => request.method() === 'PUT')
  await button(page, 'Confirm').click()
  await isSent
  await card.getByRole('switch', { checked: true }).click()
  // The server has to know of the switch while the answer to the form is still held back.
  await expect.poll(() => tides?.details.enabled).toBe(false)
  await control('release')
  // The button is enabled again once the save is over. Only then can the next step tell which of
  // the two changes has won.
  await button(page, 'Confirm').and(page.locator(':enabled')).waitFor()
  // The locator finds the switch only while it is off. If the form's save had turned the schedule
  // on again, this click would time out.
  await card.getByRole('switch', { checked: false }).click()
  await form.getByRole('switch', { name: 'Enable Task', checked: true }).waitFor()
  await button(page, 'Cancel').click()

  // The first day of summer time, when nine in Berlin is seven in UTC.
  expect(await control('schedule-time', { at: '2026-03-29T07:00Z' })).toEqual({ started: ['Tides'] })
  // The page leaves the schedules first, so that the click on the notice has to lead back to the
  // card and to the session of the run.
  await button(page, 'Chat').click()
  await page
    .getByRole('region', { name: 'Needs you' })
    .getByRole('button', { name: /^Tides/ })
    .click()
  await card.locator('[data-session-id][aria-current]').waitFor()
  // The command has to appear at least twice; a single occurrence doesn't satisfy `nth(1)`.
  await page.getByText('High water is at noon.').nth(1).waitFor()

  await card.getByRole('switch', { checked: true }).click()
  await card.getByRole('switch', { checked: false }).waitFor()
  await card.getByRole('button', { name: 'Actions' }).click()
  await page.getByRole('menuitem', { name: 'Edit Task' }).click()
  // The form is open again when the task is deleted from the list, so that the last line can check
  // that the form goes away with it.
  await button(page, 'Confirm').waitFor()
  await card.getByRole('button', { name: 'Actions' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByText(/you can only find them with search/).waitFor()
  await button(page, 'Delete').click()
  await card.waitFor({ state: 'detached' })
  await button(page, 'Confirm').waitFor({ state: 'detached' })
})

it.each([
  ['approval', 'Allow', 'Done: 21 GB are free again'],
  ['question', 'Cancel', "No problem, I'll leave it for now."],
])('lets a scheduled run have the answer that it waits for: %s', async (command, answer, then) => {
  const [schedule] = schedulesOf(server.state, bots(server.state).get(botIds.mira)!)
  // The schedule is overwritten in place in the server's state before the page loads. The pattern
  // is due every minute, so it doesn't matter which time is set below.
  Object.assign(schedule!.details, { name: 'Disk', command, pattern: '* * * * *', enabled: true })
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  await control('schedule-time', { at: '2031-03-30T07:00Z' })
  await page.getByRole('region', { name: 'Needs you' }).getByRole('button', { name: /^Disk/ }).click()
  await button(page, answer).click()
  await button(page, answer).waitFor({ state: 'detached' })
  await page.getByText(then).waitFor()
  // `count` doesn't wait, so it comes after the reply, when the session is on display. The run
  // takes an answer to its question but offers no field for messages.
  expect(await page.getByRole('textbox', { name: 'Ask anything' }).count()).toBe(0)
})

it('leaves a question on a messaging channel to the people there', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  const thread = [...chats(server.state).values()].find(
    ({ record }) => record.title === 'Night shift Wismar',
  )!
  await page.getByText('Night shift Wismar').first().click()
  const prompt = newInput(thread, 'question')
  // The run is started on the server itself, as if from the channel, while the page already shows
  // the thread.
  startRun(server.state, thread, { invocationId: 'night', prompt })
  // Without this wait the count below could be zero merely because the question hasn't arrived.
  await page.getByText('Ask user to choose').waitFor()
  expect(await button(page, 'Cancel').count()).toBe(0)
})

it('offers no new schedule to a colleague who may only chat', async () => {
  const page = await openWorkspace({ email: 'tomas@northwind.test', path: '/bot/mira' })
  await button(page, 'Schedule').click()
  // The list has to be there first, so that the button isn't judged while the page is still
  // loading.
  await page.getByRole('switch').first().waitFor()
  expect(await button(page, 'New Task').isDisabled()).toBe(true)
})

it('saves a memory once whose dialog is closed and opened again meanwhile, and keeps a change that failed', async () => {
  const page = await openWorkspace({ path: '/settings/bots/mira?tab=memory' })
  const dialog = page.getByRole('dialog')
  const content = page.getByLabel('Content')
  const count = page.getByText(/^\d+ Memories$/)
  // Parsing stops at the first character that isn't a digit, so "37 Memories" gives 37.
  const before = Number.parseInt(await count.innerText())
  await button(page, 'New Memory').click()
  await content.fill('The crane rests on Sundays.')
  await control('fail', { call: 'POST /api/tavro/bots/*/memory', delay: 'release' })
  await button(page, 'Confirm').click()
  // The dialog is closed and opened again while the save is held back. After the release it has to
  // close by itself, and the count may grow by one only, so the reopened dialog neither starts a
  // new memory nor saves the old one twice.
  await page.keyboard.press('Escape')
  await button(page, 'New Memory').click()
  await dialog.waitFor()
  await control('release')
  await dialog.waitFor({ state: 'detached' })
  await page.getByText(`${before + 1} Memories`).waitFor()

  await page.getByPlaceholder('Search memory…').fill('crane rests')
  await button(page, 'Edit Memory').first().click()
  await content.press('End')
  await page.keyboard.type(' And at night.')
  // This time the held call ends in an error, after the dialog has been closed. The notice has to
  // come all the same, and the next opening has to show the text that wasn't saved.
  await control('fail', { call: 'PUT /api/tavro/bots/*/memory/*', delay: 'release', status: 500 })
  await button(page, 'Save').click()
  await page.keyboard.press('Escape')
  await control('release')
  await page.getByText('Failed to save: ').waitFor()
  await button(page, 'Edit Memory').first().click()
  await expect.poll(() => content.inputValue()).toBe('The crane rests on Sundays. And at night.')
})

it('draws a long memory bit by bit, and shows each change in list, search and graph', async () => {
  await control('memories', { bot: 'mira', count: 100 })
  await control('file', { bot: 'mira', path: '/data/memory.md', content: '- The crane lifts 40 tons.\n' })
  // It starts away from the memory tab, so that the route below is in place before the graph is
  // first requested. The route serves one request only, and Retry reaches the server.
  const page = await openWorkspace({ path: '/api/ping' })
  await page.route('**/memory/graph', (route) => route.fulfill({ status: 503, json: {} }), { times: 1 })
  await page.goto(`${server.url}/settings/bots/mira?tab=memory`)
  await button(page, 'Retry').click()
  await page.getByRole('img', { name: 'Memory Graph' }).waitFor()
  await button(page, 'All 100').waitFor()
  expect(await page.getByText('(100)').count()).toBe(0)
  // The wheel acts on what lies under the pointer, so the pointer is moved there first. Each try
  // scrolls on by 2000 pixels until the last part is drawn.
  await page.mouse.move(300, 400)
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 2000)
      return page.getByText('(100)').count()
    })
    .toBe(1)

  await button(page, 'Sync files').click()
  await page.getByText('101 Memories').waitFor()
  await page.getByPlaceholder('Search memory…').fill('crane')
  await page.getByRole('heading', { name: 'Search results' }).waitFor()
  // There is no `first()` here: the click fails if the search has left more than one memory.
  await button(page, 'Edit Memory').click()
  await page.getByLabel('Content').fill('The crane lifts 45 tons.')
  await button(page, 'Save').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByText('The crane lifts 45 tons.').waitFor()

  await button(page, 'Edit Memory').click()
  await button(page, 'Delete').click()
  // The filter keeps the button that shows the word as text and leaves out one that only carries
  // it as a label.
  await button(page, 'Delete').filter({ hasText: 'Delete' }).click()
  await page.getByText('No memories match your search.').waitFor()
  // The file added one to the 100 memories and the deletion took one away.
  await page.getByText('100 Memories').waitFor()

  await button(page, 'Compact').click()
  const date = page.getByLabel(/^Target memories before this date/)
  await date.click()
  // Each round picks a day, closes the calendar, and checks that the focus is back on the field,
  // which shows the day. Enter then opens the calendar again, which is why one more Escape follows
  // the loop.
  for (const day of ['10', '12']) {
    await button(page, 'Previous page').click()
    await page.locator('[data-reka-calendar-cell-trigger]').getByText(day, { exact: true }).click()
    await page.keyboard.press('Escape')
    await date.and(page.locator(':focus')).getByText(` ${day}, `).waitFor()
    await page.keyboard.press('Enter')
  }
  await page.keyboard.press('Escape')
  const compaction = page.waitForRequest(/memory\/compact/)
  await button(page, 'Confirm').click()
  expect((await compaction).postDataJSON()).toMatchObject({ decay_days: expect.any(Number) })
  await page.getByText('50 Memories').waitFor()
})

it('shows what a memory has become meanwhile, before a save can replace it', async () => {
  // These are the server's own objects, so setting `entry.memory` below acts like a change from
  // elsewhere that the page isn't told about.
  const { entries } = memoryOf(server.state, bots(server.state).get(botIds.mira)!)
  const entry = entries.find(({ memory }) => memory.startsWith('The Hansa needs'))!
  const page = await openWorkspace({ path: '/settings/bots/mira?tab=memory' })
  const content = page.getByLabel('Content')
  await page.getByPlaceholder('Search memory…').fill('Hansa needs')
  const edit = button(page, 'Edit Memory').first()
  // The list has to hold the old text before the entry changes, or the dialog's fresh text would
  // prove nothing.
  await edit.waitFor()
  entry.memory = 'The Hansa needs 0.9 m.'
  await edit.click()
  await expect.poll(() => content.inputValue()).toBe('The Hansa needs 0.9 m.')

  await content.press('End')
  await page.keyboard.type(' Mine.')
  // The entry changes a second time while the dialog is open. The first save is refused and shows
  // the other text beside the typed one; the second, made with that knowledge, replaces it.
  entry.memory = 'The Hansa needs 0.8 m.'
  await button(page, 'Save').click()
  await page.getByText('Failed to save: This memory has been changed meanwhile.').waitFor()
  await page.getByRole('dialog').getByText('The Hansa needs 0.8 m.').waitFor()
  expect(entry.memory).toBe('The Hansa needs 0.8 m.')
  expect(await content.inputValue()).toBe('The Hansa needs 0.9 m. Mine.')
  await button(page, 'Save').click()
  await expect.poll(() => entry.memory).toBe('The Hansa needs 0.9 m. Mine.')
})
