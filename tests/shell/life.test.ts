/*
 * Ends the shell in several ways, starts it again on the same user data folder, and checks what is
 * still there and how two starts share that folder. Tests that look into the page use
 * `startTestShell`; those that check exit codes and error output spawn the built program through
 * `launch`. What a test opens goes on `cleanUps`, folder first, and is undone in the opposite
 * order, so a folder is deleted only after the programs using it have ended. A handover to a
 * running instance is played by calling `acquireInstanceLock` directly, with the arguments that a
 * second launch would bring.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as setTimeoutAsync } from 'node:timers/promises'
import { afterEach, expect, it, vi } from 'vitest'
import { acquireInstanceLock } from '../../src/main/platform/chromium/instance-lock'
import { PAGE_FOLDER, startTestServer } from '../support/browser'
import { startApiServer, startTestShell, temporaryFolder } from './support'

/**
 * The spawned tests run what was built last, so a change to the sources shows in them only after a
 * new build.
 */
const PROGRAM = join(import.meta.dirname, '../../dist/shell/main.js')

const cleanUps: (() => unknown)[] = []
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test starts with none. Each step
  // is awaited before the next, because removing a folder has to wait for the program registered
  // after it.
  for (const cleanUp of cleanUps.splice(0).toReversed()) await cleanUp()
})

function userDataFolder() {
  const folder = temporaryFolder()
  cleanUps.push(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** Starts the built program as a user would, but without a display. */
function launch(userData: string, environment: Record<string, string> = {}) {
  // `environment` is spread last, so a test can replace the values above it, such as the base URL
  // or `TMPDIR`.
  const program: ChildProcess = spawn(process.execPath, [PROGRAM], {
    env: {
      ...process.env,
      TAVRO_HEADLESS: '1',
      TAVRO_USER_DATA: userData,
      TMPDIR: userData,
      TAVRO_DESKTOP_BASE_URL: 'http://localhost:1',
      ...environment,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  // Gathers error output alone; an empty `output` therefore says nothing about standard output.
  program.stderr?.on('data', (text) => (output += text))
  // Listens from the start, so even a program that ends at once is noticed. A program ended by a
  // signal has the code null.
  const ended = once(program, 'exit').then(([code]) => ({ code, output }))
  // A program that has exited has a number as its `exitCode`, also 0, and `??` stops there.
  // Otherwise it is killed, and the comma hands back `ended` for `afterEach` to wait on.
  cleanUps.push(() => program.exitCode ?? (program.kill('SIGKILL'), ended))
  return { program, ended }
}

it('stays signed in and keeps what the page has stored from one start to the next', async () => {
  // The cookie has neither Expires nor Max-Age, the kind that a browser normally forgets when it
  // ends. The second start has to send it all the same, and `/api/me` echoes what arrives.
  const server = await startApiServer({
    '/api/login': (_request, response) => response.setHeader('Set-Cookie', 'session=1; Path=/').end(),
    '/api/me': (request, response) => response.end(request.headers.cookie),
  })
  cleanUps.push(server.close)
  const folder = userDataFolder()
  const first = await startTestShell({ serverUrl: server.url, userDataFolder: folder })
  cleanUps.push(first.close)
  await first.page.evaluate(async () => {
    localStorage.setItem('language', 'ja')
    await fetch('/api/login', { method: 'POST' })
  })
  await first.page.close()
  expect(await first.ended).toBe(0)
  // The mask drops the file type bits and leaves the permissions: 0o600 lets the owner read and
  // write, and nobody else.
  expect(statSync(join(folder, 'cookies.json')).mode & 0o777).toBe(0o600)

  const second = await startTestShell({ serverUrl: server.url, userDataFolder: folder })
  cleanUps.push(second.close)
  const kept = await second.page.evaluate(async () => [
    localStorage.getItem('language'),
    await (await fetch('/api/me')).text(),
  ])
  expect(kept).toEqual(['ja', 'session=1'])
})

it('runs once for each person, and ends when it is told to', async () => {
  const folder = userDataFolder()
  const first = launch(folder)
  // The profile folder shows that the first program has got as far as its browser. Launching the
  // second one earlier would leave open which of them comes first.
  await expect.poll(() => existsSync(join(folder, 'browser/Default')), { timeout: 20_000 }).toBe(true)
  expect(await launch(folder).ended).toEqual({ code: 0, output: '' })
  expect(first.program.exitCode).toBeNull()
  // Had the signal itself ended the process, the code would be null. The 0 below shows that the
  // program handled the signal and exited on its own.
  first.program.kill('SIGTERM')
  expect((await first.ended).code).toBe(0)
})

it('opens its window when it is started again while it still ends', async () => {
  const server = await startApiServer({ '/api/me': (_request, response) => response.end('me') })
  cleanUps.push(server.close)
  const folder = userDataFolder()
  const first = await startTestShell({ serverUrl: server.url, userDataFolder: folder })
  await first.page.evaluate(() => localStorage.setItem('draft', 'kept'))
  // Not awaited, so that the next launch arrives while the window is still closing.
  const closing = first.page.close()
  // The shell doesn't know yet that its window closes: this launch finds an instance, which has to open another window.
  const launched = { userDataFolder: folder, argv: [], onSecondLaunch() {} }
  // No lock comes back because the running instance holds the folder; the launch is passed on to
  // it instead.
  expect(await acquireInstanceLock(launched)).toBeUndefined()
  await closing
  // This is also undefined when there is no window at all. The poll of the address after it rules
  // that out.
  await expect.poll(() => first.platform.windows()[0]?.endingSince()).toBeUndefined()
  await expect.poll(() => first.platform.windows()[0]?.page.url()).toBe(`${first.platform.pageOrigin}/`)

  const again = first.platform.windows()[0]!.page
  // A page that is told to close while its document arrives stays open.
  await again.waitForLoadState()
  await again.close()
  // Starts before `first.ended` is awaited, so it has to cope with an instance that may still be
  // on its way out. Finding the draft shows that it got the same stored data.
  const second = await startTestShell({ serverUrl: server.url, userDataFolder: folder })
  cleanUps.push(second.close)
  expect(await first.ended).toBe(0)
  expect(await second.page.evaluate(() => localStorage.getItem('draft'))).toBe('kept')
})

it('takes a sign-in link when nobody is signed in', async () => {
  const server = await startTestServer()
  cleanUps.push(server.close)
  const folder = userDataFolder()
  const { page, close } = await startTestShell({
    serverUrl: server.url,
    page: PAGE_FOLDER,
    userDataFolder: folder,
  })
  cleanUps.push(close)
  await page.getByRole('button', { name: 'Google' }).waitFor()
  const link = 'tavro-cloud://auth/callback?login=error&reason=denied'
  // The link travels as an argument of a second launch, and the shell that already runs has to
  // pass it to its page.
  const launched = { userDataFolder: folder, argv: [link], onSecondLaunch() {} }
  expect(await acquireInstanceLock(launched)).toBeUndefined()
  await page.getByText('Sign-in was cancelled.').waitFor()
})

it('ends when its page crashes, and has everything again at the next start', async () => {
  const folder = userDataFolder()
  const first = await startTestShell({ serverUrl: 'http://localhost:1', userDataFolder: folder })
  await first.page.evaluate(() => localStorage.setItem('draft', 'kept'))
  // Set before the crash, so that the message is caught and stays out of the test output.
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  // The navigation can't finish in a crashed page. It is not awaited, and its rejection is
  // swallowed so that it doesn't fail the run.
  first.page.goto('chrome://crash').catch(() => {})
  expect(await first.ended).toBe(0)
  expect(told).toHaveBeenCalledWith(expect.stringContaining('Start Tavro again'))

  const second = await startTestShell({ serverUrl: 'http://localhost:1', userDataFolder: folder })
  cleanUps.push(second.close)
  expect(await second.page.evaluate(() => localStorage.getItem('draft'))).toBe('kept')
})

it('has what the page has stored again two seconds later, when the browser is killed', async () => {
  const folder = userDataFolder()
  const first = await startTestShell({ serverUrl: 'http://localhost:1', userDataFolder: folder })
  await first.page.evaluate(() => localStorage.setItem('payment', 'sent'))
  // Real time has to pass here, because the crash below gives the browser no chance to write
  // anything at its end.
  await setTimeoutAsync(2000)
  const session = await first.page.context().newCDPSession(first.page)
  // The browser is gone before it can answer, so the rejected call is ignored and `ended` tells
  // when it is over.
  session.send('Browser.crash').catch(() => {})
  await first.ended

  const second = await startTestShell({ serverUrl: 'http://localhost:1', userDataFolder: folder })
  cleanUps.push(second.close)
  expect(await second.page.evaluate(() => localStorage.getItem('payment'))).toBe('sent')
})

it.each(['browser', 'browser/Default', 'browser/Default/Preferences'])(
  'starts over a damaged %s',
  async (name) => {
    const folder = userDataFolder()
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    // The same text does a different damage each time: for the first two names a file stands where
    // a folder belongs, for the last one the file is no JSON.
    writeFileSync(path, 'damaged')
    const shell = await startTestShell({ serverUrl: 'http://localhost:1', userDataFolder: folder })
    cleanUps.push(shell.close)
    expect(await shell.page.title()).toBe('Page')
  },
)

it('asks where a download goes, also in an older profile, and keeps the preferences of that', async () => {
  const folder = userDataFolder()
  const path = join(folder, 'browser/Default/Preferences')
  mkdirSync(dirname(path), { recursive: true })
  // One `kept` sits beside the value that has to change and one in another section, so replacing
  // either the whole file or the whole `download` object would show.
  writeFileSync(path, '{"download":{"prompt_for_download":false,"kept":1},"bookmark_bar":{"kept":1}}')
  const shell = await startTestShell({ serverUrl: 'http://localhost:1', userDataFolder: folder })
  // Read only after the close, when the browser no longer writes to this file.
  await shell.close()
  expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({
    download: { prompt_for_download: true, kept: 1 },
    bookmark_bar: { kept: 1 },
  })
})

it.skipIf(process.platform === 'win32')('tells why it can be no instance, with a code', async () => {
  // Two obstacles: in the first folder a directory takes the place of `instance.sock`, in the
  // second case the user data path is itself a file.
  const [withFolder, asFile] = [userDataFolder(), join(userDataFolder(), 'file')]
  mkdirSync(join(withFolder, 'instance.sock'))
  writeFileSync(asFile, '')
  for (const folder of [withFolder, asFile]) {
    // `launch` points `TMPDIR` at the user data path, which is a plain file in the second case.
    // Putting the system's folder back leaves that path as the one thing that is wrong.
    const { code, output } = await launch(folder, { TMPDIR: tmpdir() }).ended
    expect([code, output]).toEqual([1, expect.stringContaining('startup')])
  }
})

it('says why it could not start', async () => {
  const { code, output } = await launch(userDataFolder(), { TAVRO_DESKTOP_BASE_URL: 'ftp://server' }).ended
  expect(code).toBe(1)
  expect(output).toContain('Server URL must use http or https')
})

it('keeps its least size, and its closing shortcuts from the browser', async () => {
  const { page, close } = await startTestShell({ serverUrl: 'http://localhost:1' })
  cleanUps.push(close)
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 500, height: 400 } })
  await expect
    .poll(async () => (await session.send('Browser.getWindowForTarget')).bounds)
    .toMatchObject({ width: 960, height: 600 })

  // `dispatchEvent` returns false once a listener has prevented the default, so the filter keeps
  // the keys that the page leaves alone. Ctrl+W and Ctrl+F4 drop out, and Ctrl+C stays.
  const leftToBrowser = await page.evaluate(() =>
    ['w', 'F4', 'c'].filter((key) =>
      document.body.dispatchEvent(
        new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }),
      ),
    ),
  )
  expect(leftToBrowser).toEqual(['c'])
})
