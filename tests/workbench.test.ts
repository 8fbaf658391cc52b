/** Dragging, pinning and closing tabs and sessions in the workbench with the mouse. */
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button } from './support/locators'
import { control, openWorkspace } from './support/world'

const NIGHT = 'Night shift Wismar'
const LAUNCH = 'Launch mail for the tide planner'
const PRICES = 'What others charge small harbours'
const STAND = 'Our stand at the port days in Wismar'

const row = (page: Page, title: string) =>
  page.locator('[data-slot=sidebar-session-row]').filter({ hasText: title })
/**
 * A name given as a string matches any part of the accessible name, so a tab that says more than
 * its title is found as well.
 */
const tab = (page: Page, title: string) => page.getByRole('tab', { name: title })
const slot = (page: Page, index: number) => page.locator('[data-workbench-slot-group-id]').nth(index)

/** The titles of the tabs, group by group. */
const strips = (page: Page) =>
  page
    .locator('[data-workbench-header-group-id]')
    .evaluateAll((headers) =>
      headers.map((header) =>
        [...header.querySelectorAll('[role=tab]')].map((each) => each.getAttribute('title')),
      ),
    )
/**
 * Compares the order of the groups and that of the tabs in each. One array stands for one group:
 * [NIGHT], [STAND, LAUNCH] are two groups with three tabs.
 */
const expectStrips = (page: Page, ...titles: string[][]) =>
  expect.poll(() => strips(page), { timeout: 10_000 }).toEqual(titles)

/**
 * Takes fractions of the target's box: 0.9 across a slot that starts at 200 and is 1000 wide gives
 * 1100. The steps on the way make a drag out of what would be one jump. The target must have a
 * box.
 */
async function pointAt(target: Locator, across = 0.5, down = 0.5) {
  const { x, y, width, height } = (await target.boundingBox())!
  await target.page().mouse.move(x + width * across, y + height * down, { steps: 4 })
}

/**
 * Leaves the mouse button pressed. Whoever calls it has to move the pointer and release the
 * button.
 */
async function grab(target: Locator) {
  await pointAt(target, 0.3)
  await target.page().mouse.down()
}

/**
 * Opens each session in a tab of its own by the middle button, and closes the empty chat last, so
 * that the workbench is not without a tab in between.
 */
async function openTabs(...titles: string[]) {
  const page = await openWorkspace({ path: '/bot/mira' })
  await tab(page, 'New Chat').waitFor()
  for (const title of titles) await row(page, title).click({ button: 'middle' })
  await tab(page, 'New Chat').click({ button: 'middle' })
  await expectStrips(page, titles)
  return page
}

it('makes three groups by dragging, keeps what the moved pane held, and has them again after a restart', async () => {
  const page = await openTabs(NIGHT, LAUNCH)
  const composer = page.locator('[data-workbench-active-panel]').getByRole('textbox')
  await composer.fill('Half a thought')
  // A locator searches anew at each use, but a handle stays with one element. The comparison below
  // can thus tell a moved composer from a new one with the same text.
  const typedInto = await composer.elementHandle()

  await grab(tab(page, LAUNCH))
  await pointAt(slot(page, 0), 0.9)
  await page.mouse.up()
  await expectStrips(page, [NIGHT], [LAUNCH])
  expect(await composer.evaluate((now, before) => now === before, typedInto)).toBe(true)
  expect(await composer.inputValue()).toBe('Half a thought')

  await grab(row(page, PRICES))
  await pointAt(page.locator('.workbench-root'), 0.5, 0.99)
  await page.mouse.up()
  await expectStrips(page, [NIGHT], [LAUNCH], [PRICES])
  // The third group has to lie below both others in their full width, and not under one of them.
  expect((await slot(page, 2).boundingBox())!.width).toBeGreaterThan(900)

  await grab(row(page, STAND))
  await pointAt(tab(page, LAUNCH), 0.2)
  await page.mouse.up()
  // After a restart of the server and a reload, the groups have to come from what was stored and
  // not from the memory of the page.
  await control('restart')
  await page.reload()
  await expectStrips(page, [NIGHT], [STAND, LAUNCH], [PRICES])
})

it('keeps the keyboard in the group whose tab the mouse has closed', async () => {
  const page = await openTabs(STAND, LAUNCH, PRICES)
  const pane = (title: string) => page.getByRole('tabpanel', { name: title })
  await grab(tab(page, PRICES))
  await pointAt(slot(page, 0), 0.9)
  await page.mouse.up()
  await tab(page, LAUNCH).click()
  await pane(LAUNCH).getByRole('textbox').click()
  await page.locator('[data-workbench-tab-id]', { hasText: LAUNCH }).getByTitle('Close').click()
  await expectStrips(page, [STAND], [PRICES])
  // Types into whatever has the focus, unlike fill(), which would set it. That is how the test
  // learns where the keyboard went.
  await page.keyboard.type('Thanks, do that')
  await expect.poll(() => pane(STAND).getByRole('textbox').inputValue()).toBe('Thanks, do that')
  expect(await pane(PRICES).getByRole('textbox').inputValue()).toBe('')
})

it('types on in a terminal that was dragged, in the new one after a split, and in one whose tab was clicked', async () => {
  const page = await openTabs(NIGHT)
  await button(page, 'New panel').click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  const shell = page.locator('.xterm-rows')
  await shell.getByText('$').first().waitFor()
  await grab(page.getByRole('tab', { selected: true }))
  await pointAt(slot(page, 0), 0.9)
  await page.mouse.up()
  await expect.poll(() => page.locator('[data-workbench-header-group-id]').count()).toBe(2)
  // The shell does the sum, so "still 42" can stand only in its output: the typed line reads
  // "still $((40 + 2))". The later commands use other words and sums to be told apart.
  await page.keyboard.type('echo still $((40 + 2))')
  await page.keyboard.press('Enter')
  await shell.getByText('still 42').waitFor()

  await page.getByRole('tab', { selected: true }).last().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Split right' }).click()
  await shell.last().getByText('$').first().waitFor()
  await page.keyboard.type('echo new $((40 + 3))')
  await page.keyboard.press('Enter')
  await shell.last().getByText('new 43').waitFor()

  // Each of the three groups has a selected tab: the chat is 0, the first terminal 1 and the new
  // one 2.
  await page.getByRole('tab', { selected: true }).nth(1).click()
  await page.keyboard.type('echo back $((40 + 4))')
  await page.keyboard.press('Enter')
  await shell.first().getByText('back 44').waitFor()
})

it('reorders while a tab slides, goes on over a frame, and puts everything back on Escape', async () => {
  const page = await openTabs(NIGHT, LAUNCH, PRICES)
  await grab(tab(page, NIGHT))
  await pointAt(tab(page, PRICES), 0.6)
  // Checked with the button still pressed: the order changes during the drag and not at its end.
  await expectStrips(page, [LAUNCH, PRICES, NIGHT])
  await page.keyboard.press('Escape')
  // The release comes after Escape and must no longer count as a drop.
  await page.mouse.up()
  await expectStrips(page, [NIGHT, LAUNCH, PRICES])

  // Lays a frame over the pane. Such a frame has a document of its own, which would take the moves
  // of the pointer from the page and leave the drag hanging.
  await page.locator('[data-workbench-active-panel]').evaluate(async (pane) => {
    const frame = Object.assign(document.createElement('iframe'), { srcdoc: 'A page of its own' })
    frame.style.cssText = 'position: absolute; inset: 0; width: 100%; height: 100%; z-index: 99'
    await new Promise((loaded) => pane.appendChild(frame).addEventListener('load', loaded))
  })
  await grab(tab(page, NIGHT))
  // The pointer moves in one step, so that its very first move is over the frame.
  await page.mouse.move(1200, 400)
  await page.mouse.up()
  await expectStrips(page, [LAUNCH, PRICES], [NIGHT])

  await grab(row(page, STAND))
  await pointAt(slot(page, 0))
  await page.keyboard.press('Escape')
  await pointAt(row(page, STAND))
  await page.mouse.up()
  await expectStrips(page, [LAUNCH, PRICES], [NIGHT])
})

it('pins by keyboard, and closes tab after tab under a pointer that stands still', async () => {
  const page = await openTabs(NIGHT, LAUNCH, PRICES, STAND, '潮汐规划功能的中文发布说明')
  await page.setViewportSize({ width: 1000, height: 700 })
  await tab(page, PRICES).focus()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Pin tab' }).press('Enter')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  // When the menu has closed, the focus has to be back inside the workbench, or the keyboard would
  // have lost its place.
  await page.locator('.workbench-root :focus').waitFor()

  await tab(page, NIGHT).hover()
  await pointAt(page.locator('[data-workbench-tab-close]').first())
  // Presses without moving, where click() would go to its target each time. NIGHT, LAUNCH and
  // STAND close one after another, so each next tab has to bring its button under the pointer.
  for (let closed = 0; closed < 3; closed++) {
    await page.mouse.down()
    await page.mouse.up()
  }
  await expectStrips(page, [PRICES, '潮汐规划功能的中文发布说明'])

  await tab(page, PRICES).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Close all' }).click()
  // The pinned tab stays when all are closed.
  await expectStrips(page, [PRICES])
})
