/** Moving through a chat and out of it: forks, the rail, pictures, and tasks that are out of sight. */
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { control, openWorkspace } from './support/world'

/**
 * Replies behind another tab do not count, but those of two panes side by side add up: one chat
 * with one reply, shown in two panes, gives 2.
 */
const replies = (page: Page) => page.locator('[data-role=assistant]').filter({ visible: true })
const composer = (page: Page) => page.locator('[data-slot=input-group] textarea').filter({ visible: true })
/**
 * Gives the tag in capitals, such as "INPUT" for the field of a dialog and "TEXTAREA" for a
 * composer.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.tagName)

/**
 * Sends a message and returns when its reply has its actions, which are inert until then. Needs a
 * single visible composer, since fill() refuses a locator that matches two.
 */
async function say(page: Page, text: string) {
  // Counted before sending, because nth() starts at 0: with 2 replies there, nth(2) is the one
  // still to come.
  const count = await replies(page).count()
  await composer(page).fill(text)
  // Until its model is known, a new chat takes no Enter.
  await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')
  await replies(page).nth(count).locator('[data-slot=message-actions]:not([inert])').waitFor()
}

it('forks a chat at a reply, and leads back to where it came from', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  await say(page, 'kept')
  await say(page, 'left out')
  await replies(page).first().hover()
  await replies(page).first().getByRole('button', { name: 'More' }).click()
  // Names no entry, and a click refuses a locator with several matches. So this also holds the
  // menu to a single entry.
  await page.getByRole('menuitem').click()
  const name = page.getByRole('textbox', { name: 'New session name' })
  expect(await name.inputValue()).toBe('kept fork')

  // Lets the first attempt fail. The second Enter below has to get through with nothing reset in
  // between.
  await control('fail', { call: 'POST /api/tavro/bots/*/sessions/*/fork', status: 503 })
  await name.fill('Another way')
  await page.keyboard.press('Enter')
  // Asks for the notification to be in the document, whether it can be seen or not.
  await page.getByRole('button', { name: 'Dismiss notification' }).waitFor({ state: 'attached' })
  // After the failure the focus has to be in the name field again, or the next Enter would not
  // repeat the attempt.
  await expect.poll(() => focused(page)).toBe('INPUT')
  await page.keyboard.press('Enter')

  await page.getByRole('tab', { name: 'Another way', selected: true }).waitFor()
  // The fork was made at the first reply, so "left out" is missing from it. The chat it came from
  // still shows 2 further down.
  await expect.poll(() => replies(page).count()).toBe(1)
  await expect.poll(() => focused(page)).toBe('TEXTAREA')
  await page.getByRole('button', { name: 'Forked from kept' }).click()
  await expect.poll(() => replies(page).count()).toBe(2)
})

it('leaves the terminal in front that was opened before the fork was there', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  await say(page, 'kept')
  await replies(page).first().hover()
  await replies(page).first().getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem').click()
  // Holds the answer back, so that the dialog can be closed and the terminal opened while the fork
  // is still being made.
  await control('fail', { call: 'POST /api/tavro/bots/*/sessions/*/fork', delay: 'release' })
  await page.getByRole('textbox', { name: 'New session name' }).press('Enter')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Alt+Shift+X')
  await page.getByRole('tab', { name: /^mira/, selected: true }).waitFor()
  await control('release')
  await page.getByRole('tab', { name: 'kept fork' }).waitFor()
  // Looks at the selection again once the tab of the fork is there, since its arrival is what
  // could take the front from the terminal.
  await page.getByRole('tab', { name: /^mira/, selected: true }).waitFor()
  await page.keyboard.press('Alt+Shift+Enter')
  await page.getByRole('tab', { name: 'kept fork', selected: true }).waitFor()
})

it('jumps by the rail, and steps through the pictures of a chat', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  for (const prompt of ['attachments', 'markdown', 'documents']) await say(page, prompt)
  await page.getByText('9 lines').waitFor()

  const picture = page.getByRole('button', { name: 'quay.jpg' })
  // Pressing a key on a locator focuses it first. That gives the focus a place to return to when
  // the preview closes.
  await picture.press('Enter')
  await page.getByRole('dialog', { name: 'Media preview: quay.jpg' }).getByText('2 / 2').waitFor()
  // The preview has just shown "2 / 2", so a step to the right goes past the end and has to come
  // round to the first picture.
  await page.keyboard.press('ArrowRight')
  await page.getByRole('dialog', { name: 'Media preview: occupancy.svg' }).waitFor()
  await page.keyboard.press('Escape')
  // Compares the elements themselves and not their names, so another button called alike would not
  // do.
  await expect.poll(() => picture.evaluate((button) => button === document.activeElement)).toBe(true)

  const rail = page.getByRole('navigation', { name: 'Your messages in this chat' })
  // Before the pointer is on it, the rail has one button. The entries with the words of the
  // messages are looked for after that.
  await rail.getByRole('button').hover()
  await rail.getByRole('button', { name: 'attachments' }).click()
  await expect
    .poll(async () => (await page.locator('[data-role=user]').first().boundingBox())?.y)
    .toBeGreaterThan(0)
})

it('comes back to the line that was read, and to the message that a question is about', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  // An element without a box gives NaN. Every comparison with NaN is false, which the loop below
  // relies on.
  const top = async (place: Locator) => Math.round((await place.boundingBox())?.y ?? NaN)
  async function lookAway() {
    await page.keyboard.press('Alt+Shift+X')
    await page.getByRole('tab', { name: /^mira/, selected: true }).waitFor()
    await page.getByRole('tab', { name: 'Begin' }).click()
    // While a question is open, its Submit button may be there instead of the composer. Either one
    // shows that the chat is back.
    await composer(page)
      .or(page.getByRole('button', { name: 'Submit' }))
      .first()
      .waitFor()
  }
  // Leaves the chat by way of another bot, so that not just the tab but the whole view of the bot
  // is changed and built up again.
  async function lookAtAnotherBot() {
    for (const name of ['Atlas', 'Mira']) {
      await page.getByRole('button', { name: /^Switch bot/ }).click()
      await page.getByRole('menuitem', { name }).click()
    }
  }

  for (const prompt of ['Begin', 'markdown', 'markdown', 'plain']) await say(page, prompt)
  const line = page.getByRole('heading', { name: 'The estimate' }).first()
  // The wheel turns whatever lies under the pointer, so the pointer has to be over the chat first.
  await replies(page).last().hover()
  // Written as "not greater" instead of "at most" because of NaN: as long as the line has no box,
  // the scrolling goes on, whereas "<= 100" would be false and end it.
  while (!((await top(line)) > 100)) await page.mouse.wheel(0, -100)
  // The place is noted when the scrolling has ended.
  await page.waitForTimeout(300)
  const read = await top(line)
  // Both ways are measured against the same number, so a small shift on the first return is not
  // forgiven on the second.
  for (const leave of [lookAway, lookAtAnotherBot]) {
    await leave()
    await expect.poll(() => top(line)).toBe(read)
  }

  await composer(page).fill('question')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Submit' }).waitFor()
  const asked = page.locator('[data-role=user]').last()
  // Taken while the question is open and without any scrolling, so it is the place that the chat
  // itself has chosen for the message.
  const parked = await top(asked)
  await lookAway()
  await expect.poll(() => top(asked)).toBe(parked)
})

it('is where it was left when another chat was begun in its tab', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  const title = 'Our stand at the port days in Wismar'
  const end = page.getByText('Notified you').filter({ visible: true })
  const open = async () => {
    await page.getByRole('button', { name: title, exact: true }).click()
    await page.getByRole('tab', { name: title, selected: true }).waitFor()
    await end.waitFor()
  }
  const top = async () => Math.round((await end.boundingBox())?.y ?? NaN)
  await open()
  await page.mouse.move(700, 300)
  // Moves away from the end. A chat that simply opened at its end would otherwise pass.
  await page.mouse.wheel(0, -200)
  // The place is noted when the scrolling has ended.
  await page.waitForTimeout(300)
  const left = await top()
  await page.getByRole('button', { name: 'New Chat', exact: true }).first().click()
  await page.getByRole('tab', { name: 'New Chat', selected: true }).waitFor()
  await open()
  await expect.poll(top).toBe(left)
})

it.each([800, 560])('comes back to its line in a long reply above a chat, %i px high', async (height) => {
  const page = await openWorkspace({ path: '/bot/mira', viewport: { width: 1280, height } })
  await say(page, 'Begin')
  await page.keyboard.press('Alt+Shift+B')
  // Both panes show the chat just begun, with one reply each. The new chat then replaces it in one
  // of them, which brings the replies from 2 down to 1.
  await expect.poll(() => composer(page).count()).toBe(2)
  await page.getByRole('button', { name: 'New Chat', exact: true }).first().click()
  await expect.poll(() => replies(page).count()).toBe(1)

  await composer(page).first().fill('long 12000 100')
  await page.keyboard.press('Enter')
  await expect.poll(() => replies(page).count()).toBe(2)
  const reply = replies(page).last()
  await reply.locator('[data-slot=message-actions]:not([inert])').waitFor()
  const line = reply.getByRole('heading', { name: 'How it would run' }).last()
  const top = async () => Math.round((await line.boundingBox())?.y ?? NaN)
  await page.mouse.move(700, 150)
  // Goes down until the heading is less than 300 px from the top. The negation keeps it scrolling
  // when there is no box and the place is NaN.
  while (!((await top()) < 300)) await page.mouse.wheel(0, 300)
  // The place is noted when the scrolling has ended.
  await page.waitForTimeout(300)
  const read = await top()
  for (const name of ['Atlas', 'Mira']) {
    await page.getByRole('button', { name: /^Switch bot/ }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  // A precision of -1 allows a difference of less than 5 px (10 / 2). With 250 read before, 254
  // passes and 255 does not.
  await expect.poll(top).toEqual(expect.closeTo(read, -1))

  // Elena needs a role in the other team before its name can be chosen from her menu.
  await control('team', { team: 'tern-studio', role: { user: 'elena', role: 'TEAM_ROLE_MEMBER' } })
  for (const [from, to] of [
    ['Northwind', 'Tern Studio'],
    ['Tern Studio', 'Northwind'],
  ]) {
    await page.getByRole('button', { name: 'Open account and team menu' }).click()
    await page.getByRole('menuitem', { name: from }).click()
    await page.getByRole('menuitem', { name: to }).click()
    // Waits for the change to be done. The next round looks for the team by its name as the
    // current one.
    await page.getByRole('button', { name: new RegExp(`Elena Krüger.*${to}`) }).waitFor()
  }
  await expect.poll(top).toEqual(expect.closeTo(read, -1))
})

it('stays at the beginning of a fast reply over a look at another tab', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await say(page, 'plain')
  await page.keyboard.press('Alt+Shift+X')
  await page.getByRole('tab', { name: /^mira/, selected: true }).waitFor()
  await page.getByRole('tab').first().click()
  await composer(page).fill('long 20000 100')
  await page.keyboard.press('Enter')
  const reply = replies(page).nth(1)
  // By now the reply is taller than the window, so a view that followed its end would have pushed
  // the message out of its place.
  await expect.poll(async () => (await reply.boundingBox())?.height).toBeGreaterThan(1500)
  const top = async () => (await page.locator('[data-role=user]').last().boundingBox())?.y
  const parked = await top()
  await page.getByRole('tab').nth(1).click()
  await page.getByRole('tab').first().click()
  // Neither value is rounded, so the message has to come back to the very same place.
  await expect.poll(top).toBe(parked)
})

it('parks a message of many lines where it parks every other, and brings a queued one into view', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  const top = async () => (await page.locator('[data-role=user]').last().boundingBox())?.y
  await say(page, 'plain')
  await say(page, 'One line')
  // A matcher and not a number: toEqual(parked) accepts whatever is less than 5 px from where the
  // message of one line stands.
  const parked = expect.closeTo((await top()) ?? 0, -1)
  await say(page, 'a\nb\nc\nd\ne\nf')
  await expect.poll(top).toEqual(parked)

  // The second round reloads the page while the approval is still open, so the queue has to work
  // for a request that the page did not see arrive.
  for (const isReloaded of [false, true]) {
    await composer(page).fill('approval')
    await page.keyboard.press('Enter')
    const allow = page.getByRole('button', { name: 'Allow', exact: true })
    await allow.waitFor()
    if (isReloaded) await page.reload()
    await composer(page).fill('Queued')
    await page.keyboard.press('Enter')
    await page.getByRole('textbox', { name: 'Queued message' }).waitFor()
    await allow.click()
    // The queued message is sent after the approval is given. Its reply has to be there before the
    // place of the last message means this one.
    await replies(page).last().getByText('Queued').waitFor()
    await expect.poll(top).toEqual(parked)
  }
})

it("shows a colleague's message right below the last reply, and moves nothing for it", async () => {
  await control('pace', { factor: 0 })
  const colleague = await openWorkspace({ path: '/bot/atlas' })
  await say(colleague, 'plain')
  // The other window gets the chat by its id, which can be read here because the first message has
  // already been answered.
  const session = await colleague.evaluate(() => sessionStorage.getItem('chat-session-id'))
  const page = await openWorkspace({ path: `/bot/atlas?session=${session}`, email: 'tomas@northwind.test' })
  await replies(page).waitFor()
  await say(page, 'Two tugs, please')
  const top = async (text: string) => (await page.getByText(text).last().boundingBox())!.y
  const read = await top('Two tugs, please')
  await say(colleague, 'Make that three')
  await replies(page).getByText('Make that three').waitFor()
  // Nothing has scrolled since, so a place above the composer means that the words can be seen
  // without any help from the reader.
  expect(await top('Make that three')).toBeLessThan(
    (await page.locator('[data-slot=composer-dock]').boundingBox())!.y,
  )
  expect(await top('Two tugs, please')).toBe(read)
})

it('keeps a message in its place while its pane grows, and when the question below it goes', async () => {
  const page = await openWorkspace({ path: '/bot/mira', viewport: { width: 1280, height: 720 } })
  const top = async () => (await page.locator('[data-role=user]').last().boundingBox())?.y
  await say(page, 'plain')
  await composer(page).fill('approval')
  await page.keyboard.press('Enter')
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await allow.waitFor()
  // Measured with the request open. The same number has to hold at 800 and 900 px and after the
  // answer has removed the request.
  const parked = await top()
  for (const height of [800, 900]) {
    await page.setViewportSize({ width: 1280, height })
    await expect.poll(top).toBe(parked)
  }
  await allow.click()
  await replies(page).last().locator('[data-slot=message-actions]:not([inert])').waitFor()
  expect(await top()).toBe(parked)
})

it.each([
  ['approval', 'Allow', 'They can be built again at any time'],
  ['question', 'Submit', 'so that the board gets the report'],
])('shows why a bot asks for something, also in a low pane: %s', async (prompt, answer, words) => {
  const page = await openWorkspace({ path: '/bot/mira', viewport: { width: 1280, height: 900 } })
  await say(page, 'plain')
  await page.getByRole('tab', { selected: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Split down' }).click()
  await composer(page).nth(1).waitFor()
  await composer(page).first().fill(prompt)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: answer, exact: true }).first().waitFor()
  const reason = page.getByText(words).first()
  // Runs in the page and asks what lies 5 px inside the lower left corner: for a left edge at 100
  // and a lower edge at 400, the point (105, 395). Something that covers the text is found instead
  // of it, and a point outside the window gives null, which contains() answers with false.
  const isInSight = (element: Element) => {
    const { x, bottom } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + 5, bottom - 5))
  }
  await expect.poll(() => reason.evaluate(isInSight)).toBe(true)
})

it.each([320, 450])('shows where a reply begins, %i px high, and leaves it there', async (height) => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira', viewport: { width: 1280, height } })
  await say(page, 'plain')
  await say(page, 'Short')
  const words = replies(page).last().getByText('Short')
  // Measures the lower edge, because the last line of the words is the first to slip behind the
  // composer.
  const bottom = async () => {
    const box = (await words.boundingBox())!
    return box.y + box.height
  }
  const read = await bottom()
  expect(read).toBeLessThan((await page.locator('[data-slot=composer-dock]').boundingBox())!.y)
  // The place is noted when the scrolling has ended.
  await page.waitForTimeout(300)
  await page.keyboard.press('Alt+Shift+X')
  // Makes sure that the chat has really gone out of sight. Otherwise the place would be compared
  // before anything had changed.
  await words.waitFor({ state: 'hidden' })
  await page.getByRole('tab').first().click()
  await words.waitFor()
  // A view that is less than 30 px from its end comes back at the end.
  await expect.poll(async () => Math.abs((await bottom()) - read)).toBeLessThan(30)
})

it('leaves a step where it is when it is unfolded, and shows the last reply in a lower pane', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  const tab = page.getByRole('tab').first()
  const lastReply = replies(page).last()
  async function lookAway() {
    await page.keyboard.press('Alt+Shift+X')
    await page.getByRole('tab', { name: /^mira/, selected: true }).waitFor()
    await tab.click()
    await composer(page).waitFor()
  }
  await say(page, 'tools')
  await lastReply.getByRole('button', { name: /^Edited/ }).click()
  const step = lastReply.getByRole('button', { name: /^Run all tests/ })
  const file = lastReply.locator('.process-line', { hasText: 'allocate.ts' }).last()
  await step.waitFor()
  // The chat is shown anew with its steps unfolded before the clicks, so the lines have to hold
  // still in a restored view as well.
  await lookAway()
  for (const line of [step, file]) {
    // The unfolding takes 400 ms.
    await page.waitForTimeout(500)
    const top = (await line.boundingBox())!.y
    await line.click({ position: { x: 5, y: 5 } })
    await page.waitForTimeout(500)
    // What unfolds may push down the lines below, but the line under the pointer stays exactly
    // where it was clicked.
    expect((await line.boundingBox())!.y).toBe(top)
  }

  await say(page, 'Short')
  await lookAway()
  await page.keyboard.press('Alt+Shift+B')
  await expect.poll(() => composer(page).count()).toBe(2)
  const text = replies(page).getByText('Short', { exact: true })
  // Tests the middle of the reply. A pane that has become lower may have the text in the document
  // and yet cut it off or cover it.
  const isInSight = (reply: Element) => {
    const { x, y, width, height } = reply.getBoundingClientRect()
    return reply.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  }
  // all() does not wait and takes what is there, so it is asked anew at each poll. The list of two
  // also demands that both panes show the reply.
  await expect
    .poll(async () => Promise.all((await text.all()).map((each) => each.evaluate(isInSight))))
    .toEqual([true, true])
})

it('shows the end of a chat in a second pane, too', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await page.getByRole('button', { name: 'Our stand at the port days in Wismar', exact: true }).click()
  const end = page.getByText('Notified you').filter({ visible: true })
  await end.waitFor()
  // The place is noted when the scrolling has ended.
  await page.waitForTimeout(300)
  await page.keyboard.press('Alt+Shift+R')
  // Counts in steps of 10 px, so that small differences between the panes vanish: 518 and 523 both
  // become 52.
  const ends = () =>
    end.evaluateAll((all) => all.map((each) => Math.round(each.getBoundingClientRect().y / 10)))
  await expect.poll(async () => (await ends()).length).toBe(2)
  // A set keeps equal values once, so a size of 1 says that the end is at the same height in both
  // panes.
  await expect.poll(async () => new Set(await ends()).size).toBe(1)
})

it('keeps the end of a reply clear of a task in the background, and of a composer that grows', async () => {
  await control('pace', { factor: 0, tasks: 1000 })
  const page = await openWorkspace({ path: '/bot/mira' })
  await say(page, 'background')
  await say(page, 'markdown')
  await replies(page).last().hover()
  await page.mouse.wheel(0, 9999)
  const actions = replies(page).last().locator('[data-slot=message-actions]')
  // True when the lower edge of the actions is not below the upper edge of the place: 600 + 24
  // against 630 passes, against 620 it does not. A missing box counts as false, so the poll tries
  // again.
  async function isAbove(place: Locator) {
    const [above, below] = [await actions.boundingBox(), await place.boundingBox()]
    return !!above && !!below && above.y + above.height <= below.y
  }
  const task = page.getByRole('button', { name: '1 background task running, scroll to view' })
  await expect.poll(() => isAbove(task)).toBe(true)
  // Six lines make the composer higher. The button of the task and the end of the reply both have
  // to make way for it.
  await composer(page).fill('a\nb\nc\nd\ne\nf')
  await expect.poll(() => isAbove(task)).toBe(true)
})

it('sends from a composer that got the focus without the pointer, beside the active pane', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira' })
  await say(page, 'Left')
  await page.keyboard.press('Alt+Shift+R')
  await expect.poll(() => composer(page).count()).toBe(2)
  const inactive = page.locator('[data-workbench-panel-id]:not([data-workbench-active-panel])')
  // fill() sets the focus without any click, so the pane does not become active by the pointer.
  // Enter still has to send from here.
  await inactive.locator('textarea').fill('From the other pane')
  await page.keyboard.press('Enter')
  await replies(page).getByText('From the other pane').first().waitFor()
})

it('moves the text as far as the wheel while older messages arrive above it', async () => {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/bot/mira', viewport: { width: 900, height: 800 } })
  // A chat opens with its last 15 exchanges. Those before them are of heights that nobody can guess.
  for (const prompt of ['long 4000', 'markdown', 'charts', 'First', ...Array(13).fill('plain'), 'charts'])
    await say(page, prompt)
  // Of the 18 prompts, the last 15 are "First", 13 times "plain" and "charts". So this message is
  // the topmost one after a reload, and three exchanges are still to be fetched above it.
  const first = page.locator('[data-role=user]', { hasText: 'First' })
  const top = async () => Math.round((await first.boundingBox())?.y ?? NaN)
  for (let reading = 0; reading < 2; reading++) {
    await page.reload()
    await replies(page).last().hover()
    // Has to follow the hover, which waits for the replies. Set any earlier, it would hold back
    // the first load of the chat itself.
    await control('fail', { call: 'GET /api/tavro/bots/*/messages', delay: 'release' })
    while (!((await top()) > 0)) await page.mouse.wheel(0, -5000)
    // Steps back from the upper edge, so that "First" is partly out of sight and there is text to
    // move when the older messages arrive.
    await page.mouse.wheel(0, 100)
    await expect.poll(top).toBeLessThan(0)
    const before = await top()
    await control('release')
    for (let notch = 0; notch < 6; notch++) {
      await page.mouse.wheel(0, -100)
      await page.waitForTimeout(20)
    }
    await page.waitForTimeout(500)
    // Six notches of 100 px move the text by 600 at most, with 2 px to spare. If the height of the
    // inserted messages were not made up for, it would be added to this.
    expect((await top()) - before).toBeLessThanOrEqual(602)
  }
})
