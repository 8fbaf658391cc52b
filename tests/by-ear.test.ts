/** What a screen reader announces, and where the keyboard leads its users. */
import { expect, it } from 'vitest'
import { button, composer } from './support/locators'
import { expectInTerminal, openPane, PATIENCE, runInTerminal } from './support/remote'
import { openWorkspace } from './support/world'

it('says once each what happens in a chat', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  const heard: string[] = []
  // The list lives in the test process and the page can reach it only through this function, which
  // therefore has to exist before the observer is installed.
  await page.exposeFunction('hear', (text: string) => heard.push(text))
  await composer(page).waitFor()
  await page.evaluate(() => {
    const line = document.querySelector('[role=status][aria-relevant=additions]')!
    // Only nodes added directly to the live region are recorded, and empty ones are skipped. An
    // announcement made by changing the text of an existing node would not be heard here.
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes)
        for (const { textContent } of addedNodes)
          if (textContent) void (window as unknown as { hear: (text: string) => void }).hear(textContent)
    }).observe(line, { childList: true })
  })
  async function send(text: string) {
    await composer(page).fill(text)
    await page.locator('.send-button:enabled').waitFor()
    await composer(page).press('Enter')
  }
  // Waits for at least as many announcements as expected, gives surplus ones time to arrive, and
  // then compares the whole list, so missing, repeated and reordered texts all fail.
  const expectHeard = async (...texts: string[]) => {
    await expect.poll(() => heard.length).toBeGreaterThanOrEqual(texts.length)
    // A text that is announced twice would come again soon.
    await page.waitForTimeout(1500)
    // splice(0) returns everything heard and empties the list, so the next call sees only what
    // comes after this one.
    expect(heard.splice(0)).toEqual(texts)
  }

  await send('hello')
  await expectHeard('Mira replied')
  await send('approval')
  await expectHeard('Mira asks for your consent: Shell command')
  // The reply is still waiting for consent, so this message and the next one are queued. The same
  // sentence has to be announced for each of them.
  await send('first')
  await expectHeard('Queued until the reply is finished')
  await send('second')
  await expectHeard('Queued until the reply is finished')
  // The last handle belongs to 'second', which moves in front of 'first'.
  await button(page, 'Reorder').last().press('ArrowUp')
  await expectHeard('Moved to place 1 of 2')
  // After the move the last entry is 'first', so 'second' is the one that stays in the queue.
  await button(page, 'Remove').last().press('Enter')
  await expectHeard('Removed from the queue')
  await button(page, 'Allow').press('Enter')
  // Consent lets the waiting reply end, and then the queued 'second' is sent and answered, which
  // makes two announcements.
  await expectHeard('Mira replied', 'Mira replied')
  // Three pairs remain, for 'hello', 'approval' and 'second'. The removed 'first' must not have
  // left an article behind.
  expect(
    await page.locator('article').evaluateAll((all) => all.map((each) => each.getAttribute('aria-label'))),
  ).toEqual(['You', 'Mira', 'You', 'Mira', 'You', 'Mira'])
})

it('says a question once, after its frame has taken the focus', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await composer(page).fill('question short')
  await page.locator('.send-button:enabled').waitFor()
  await composer(page).press('Enter')
  // Being attached is enough, because a text meant for screen readers need not be visible.
  await page.getByRole('status').getByText('What should it be called?').waitFor({ state: 'attached' })
  // This matches only when the group itself has the focus, not when one of its buttons has it.
  const focused = page.locator('[role=group]:focus')
  await focused.getByRole('button', { name: 'Submit' }).waitFor()
  // A name would be read out as well.
  expect(await focused.getAttribute('aria-label')).toBeNull()
})

it('resizes the column and a split by the arrow keys', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  const edge = page.getByRole('separator', { name: 'Width of the sidebar' })
  const column = page.getByRole('complementary').first()
  const width = async () => (await column.boundingBox())!.width
  const before = await width()
  await edge.press('ArrowRight')
  // One press of the arrow key is worth exactly 16 pixels.
  await expect.poll(width).toBe(before + 16)
  await edge.press('Home')
  // The attribute holds the minimum in pixels, so it can be compared with the measured width
  // directly.
  await expect.poll(width).toBe(Number(await edge.getAttribute('aria-valuemin')))

  await page.getByRole('tab').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Split right' }).click()
  const split = page.getByRole('separator', { name: 'Size of the panes' })
  await split.press('ArrowLeft')
  await expect.poll(() => split.getAttribute('aria-valuenow')).toBe('45')
})

it('reads the output of a terminal out, for as long as the terminal has the keyboard', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await openPane(page, /terminal/i)
  await expectInTerminal(page, /mira ~ \$/)
  const spoken = page.locator('.xterm [aria-live]')
  // The sum is worked out by the shell, so 42 appears only in the output and never in the echoed
  // command.
  await runInTerminal(page, 'echo $((6 * 7))')
  await expect.poll(() => spoken.textContent(), PATIENCE).toContain('42')
  // A hundred lines at once are too much to read aloud, so a short notice is expected in their
  // place.
  await page.keyboard.type('seq 100; (sleep 1; echo la""ter) &\n')
  await expect.poll(() => spoken.textContent(), PATIENCE).toContain('Long output')
  await page.keyboard.type('ec')
  // Both keys must go to the shell. If either moved the focus, the terminal's textarea would no
  // longer have it below.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Shift+Tab')
  expect(await page.locator('.xterm textarea:focus').count()).toBe(1)
  // A listener on the window runs after those on the elements inside it, so defaultPrevented tells
  // whether the terminal has claimed the key. The title carries the answer out of the page.
  await page.evaluate(() =>
    window.addEventListener('keydown', (event) => (document.title = `taken: ${event.defaultPrevented}`)),
  )
  await page.keyboard.press('F5')
  expect(await page.title()).toBe('taken: true')

  // This shortcut takes the keyboard away from the terminal, and its live region has to disappear
  // with it.
  await page.keyboard.press('Alt+Shift+PageUp')
  await expect.poll(() => spoken.count()).toBe(0)
})

it('says why a switch stays off', async () => {
  const page = await openWorkspace({ path: '/settings/appearance' })
  await page.getByRole('switch', { name: 'Browser notifications' }).press('Space')
  await page.getByRole('status').getByText('Notifications are blocked').waitFor({ state: 'attached' })
})
