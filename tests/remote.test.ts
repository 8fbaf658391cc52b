/** Terminal, sites and desktop against the real shell, proxy and desktop of the stand-in server. */
import type { Page } from 'playwright-core'
import { describe, expect, it } from 'vitest'
import {
  enterDesktop,
  expectInTerminal,
  expectOnDesktop,
  openPane,
  PATIENCE,
  runInTerminal,
  serveHostileSite,
  terminalRows,
} from './support/remote'
import { control, openWorkspace, server } from './support/world'

const SHIFT = 0xffe1

const open = (options: { userAgent?: string } = {}) =>
  openWorkspace({
    path: '/bot/mira',
    permissions: ['microphone', 'clipboard-read', 'clipboard-write'],
    ...options,
  })

async function openTerminal(options?: { userAgent?: string }) {
  const page = await open(options)
  await openPane(page, /terminal/i)
  await expectInTerminal(page, /mira ~ \$/)
  return page
}

function isRunning(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

it('gives a new terminal the keyboard, also while the menu that opened it still fades', async () => {
  const page = await openWorkspace({ path: '/bot/mira', reducedMotion: 'no-preference' })
  await page.getByRole('button', { name: 'New panel' }).waitFor()
  await page.addStyleTag({ content: '[role=menu][data-state=closed] { animation-duration: 3s !important }' })
  await openPane(page, /terminal/i)
  await expectInTerminal(page, /mira ~ \$/)
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor(PATIENCE)
})

it('pastes with Ctrl+V on Windows, and runs nothing of it', async () => {
  const page = await openTerminal({ userAgent: 'Mozilla/5.0 (Windows NT 10.0; Win64; x64)' })
  await page.evaluate(() => navigator.clipboard.writeText('echo $((6 * 7))\necho $((7 * 8))\n'))
  await page.locator('.xterm:visible textarea').focus()
  await page.keyboard.press('Control+v')
  await expectInTerminal(page, /\$ echo \$\(\(6 \* 7\)\)\s+echo \$\(\(7 \* 8\)\)/)
  await page.keyboard.press('Enter')
  await expectInTerminal(page, /^42\n56$/m)
})

it('tells that a look at another bot has ended what ran', async () => {
  const page = await openTerminal()
  await runInTerminal(page, 'echo first; sleep 60')
  await expectInTerminal(page, /^first/m)
  for (const name of ['Atlas', 'Mira']) {
    await page.getByRole('button', { name: /^Switch bot/ }).click()
    await page.getByRole('menuitem', { name }).click()
    await page.waitForURL(`**/bot/${name.toLowerCase()}`)
  }
  await page.getByRole('tab', { name: /^mira/ }).click()
  await expectInTerminal(page, /^first\s+\[Connection closed\]\nmira ~ \$/m)
})

it('runs a shell that follows the pane, survives a cut, and ends with its tab', async () => {
  const page = await openTerminal()
  await runInTerminal(page, 'yes')
  await expectInTerminal(page, /y\ny\ny/)
  await page.keyboard.press('Control+c')
  await runInTerminal(page, 'echo 日本語 $((6 * 7))')
  await expectInTerminal(page, /日本語 42/)
  const { x, y } = (await terminalRows(page)
    .locator('> div')
    .filter({ hasText: /^日本語/ })
    .boundingBox())!
  await page.mouse.dblclick(x + 5, y + 5)
  await page.keyboard.press('Control+Shift+C')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('日本語')

  await page.setViewportSize({ width: 1000, height: 600 })
  await expect
    .poll(() => terminalRows(page).evaluate((rows) => rows.clientHeight), PATIENCE)
    .toBeLessThan(600)
  await runInTerminal(page, 'stty size')
  await expectInTerminal(page, new RegExp(`^${await terminalRows(page).locator('> div').count()} \\d+`, 'm'))

  await control('drop')
  await expectInTerminal(page, /\[Connection closed\]/)
  await page.keyboard.press('Tab')
  await page.getByRole('button', { name: 'Reconnect' }).and(page.locator(':focus')).click()
  await expectInTerminal(page, /日本語 42[^]*closed\]\s+mira ~ \$/)
  await runInTerminal(page, 'echo "pid $$."')
  await expectInTerminal(page, /pid \d+\./)
  const pid = Number(/pid\s(\d+)/.exec(await terminalRows(page).innerText())?.[1])
  await page.getByRole('tab', { name: 'mira: ~' }).click({ button: 'middle' })
  await expect.poll(() => isRunning(pid), PATIENCE).toBe(false)

  await openPane(page, /terminal/i)
  await expectInTerminal(page, /^mira ~ \$\s*$/)
  await runInTerminal(page, 'exit')
  await page.locator('.xterm').waitFor({ state: 'detached' })
})

it('opens a site from a link in the terminal, keeps it in its frame, and deletes the session with the tab', async () => {
  const { port, expectContained } = await serveHostileSite(server.url)
  const page = await openTerminal()
  await runInTerminal(page, `printf '\\033[2J\\033[Hlocalhost:%s/app\\n' ${port}`)
  await expectInTerminal(page, /^localhost:\d+\/app/)
  await page.locator('.xterm-screen').hover({ position: { x: 30, y: 6 } })
  await page.locator('.xterm-cursor-pointer').click({ position: { x: 30, y: 6 } })
  await expectContained()
  expect(await control('browser-sessions')).toEqual({ ports: [port] })

  await page.getByRole('tab', { name: `localhost:${port}` }).click({ button: 'middle' })
  await expect.poll(() => control('browser-sessions')).toEqual({ ports: [] })
})

async function compose(page: Page, text: string) {
  const session = await page.context().newCDPSession(page)
  await session.send('Input.imeSetComposition', { text: 'nihon', selectionStart: 5, selectionEnd: 5 })
  await session.send('Input.insertText', { text })
}

describe.each([
  { transport: 'WebRTC', cloud_runtime: false },
  { transport: 'RFB', cloud_runtime: true },
])('the desktop over $transport', ({ cloud_runtime }) => {
  it(
    'takes keys, text and clipboard, lets go on blur, comes back after a cut, and leaves nothing',
    { timeout: 120_000 },
    async () => {
      await control('capabilities', { cloud_runtime })
      const page = await open()
      await page.clock.install()
      await openPane(page, /desktop/i)
      await enterDesktop(page)
      await page.keyboard.type('Hi ')
      await compose(page, '日本語')
      await expectOnDesktop(server, { notes: 'Hi 日本語' })

      await page.evaluate(() => navigator.clipboard.writeText(' 中文'))
      await page.keyboard.press('Control+v')
      await expectOnDesktop(server, { notes: 'Hi 日本語 中文', keys: [] })
      await page.keyboard.press('Control+a')
      await page.keyboard.press('Control+c')
      await expect
        .poll(() => page.evaluate(() => navigator.clipboard.readText()), PATIENCE)
        .toBe('Hi 日本語 中文')

      await page.keyboard.down('Shift')
      await page.mouse.down()
      await expectOnDesktop(server, { keys: [SHIFT], buttons: 1 })
      await page.evaluate(() => window.dispatchEvent(new Event('blur')))
      await expectOnDesktop(server, { keys: [], buttons: 0 })
      await page.keyboard.up('Shift')
      await page.mouse.up()

      const cutNoticed = page.getByText('Desktop disconnected').waitFor(PATIENCE)
      await control('drop')
      await cutNoticed
      await enterDesktop(page)
      await page.keyboard.press('Control+a')
      await page.keyboard.type('back')
      await expectOnDesktop(server, { notes: 'back' })

      await page.getByRole('button', { name: 'Close desktop session' }).click()
      await page.locator('[data-slot=display-pane]').waitFor({ state: 'detached' })
      // The WebRTC link waits a minute for another viewer.
      await page.clock.fastForward(60_000)
      await expectOnDesktop(server, { webrtcSessions: 0, isBrowserRunning: false })
    },
  )
})
