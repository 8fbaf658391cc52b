/** The application's window, with its server and the user's own computer. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest'
import { createSecureStorage, newKey } from '../../src/main/platform/chromium/secure-storage'
import type { DesktopRuntimeState } from '../../src/shared/bridge'
import { PAGE_FOLDER, startTestServer, type TestServer } from '../support/browser'
import { startTestShell, temporaryFolder } from './support'

/**
 * This is the built program, so the build has to exist before these tests run.
 */
const PROGRAM = join(import.meta.dirname, '../../dist/shell/main.js')

let server: TestServer
let shell: Awaited<ReturnType<typeof startTestShell>>
/**
 * The folder and the key outlive a single shell. Each call of start uses the same pair, so a
 * restarted shell can still read what the one before it encrypted.
 */
const userData = temporaryFolder()
const key = newKey()

const start = () =>
  startTestShell({
    serverUrl: server.url,
    page: PAGE_FOLDER,
    userDataFolder: userData,
    // Replaces a keyring, which outlives the application.
    abilities: () => ({ secureStorage: createSecureStorage(() => key) }),
  })

beforeAll(async () => {
  server = await startTestServer()
  shell = await start()
})
// Either variable is still unset if the setup failed halfway, hence the optional calls. The folder
// goes last, when no shell is using it.
afterAll(async () => {
  await shell?.close()
  await server?.close()
  rmSync(userData, { recursive: true, force: true })
})
// Empties the array in place rather than replacing it, so that each test can wait for exactly one
// opened address.
afterEach(() => void (shell.opened.length = 0))

/** Starts the program once more, as the system does with a link that the browser hands over. */
async function launchAgain(...args: string[]) {
  const program = spawn(process.execPath, [PROGRAM, ...args], {
    env: { ...process.env, TAVRO_USER_DATA: userData, TAVRO_HEADLESS: '1' },
    stdio: 'ignore',
  })
  expect(await once(program, 'exit')).toEqual([0, null])
}

/** Follows the provider's page in the browser to the link that leads back. */
async function signInAs(name: string, address: string): Promise<string> {
  const form = await (await fetch(address)).text()
  const action = /action="([^"]*)"/.exec(form)?.[1]?.replaceAll('&#38;', '&') ?? ''
  const body = new URLSearchParams({ as: name, password: server.state.options.password })
  const answer = await fetch(new URL(action, address), { method: 'POST', body, redirect: 'manual' })
  return answer.headers.get('location') ?? ''
}

it('asks for the second factor of somebody who has one', async () => {
  const { page, opened } = shell
  await page.getByRole('button', { name: 'Google' }).click()
  await expect.poll(() => opened).toHaveLength(1)
  await launchAgain(await signInAs('amara', opened[0]!))
  await page.getByText('Two-factor authentication').waitFor()
  // Leaves the second factor unanswered and returns to the choice of sign-in, where the next test
  // expects the Google button.
  await page.getByRole('button', { name: 'Use another' }).click()
})

// The tests after this one use the session it creates, so the order matters.
it('signs in through the browser, which brings the person back', async () => {
  const { page, opened } = shell
  await page.getByRole('button', { name: 'Google' }).click()
  await expect.poll(() => opened).toHaveLength(1)
  expect(new URL(opened[0]!).searchParams.get('return_to')).toBe('tavro-cloud://auth/callback')
  // The provider's page was handed to the browser, and the window itself has stayed on the
  // application's page.
  expect(page.url()).toBe(`${shell.platform.pageOrigin}/`)

  await launchAgain(await signInAs('elena', opened[0]!))
  await page.getByText('Elena Krüger').first().waitFor()
})

it('notifies of a session that needs somebody, and opens it on a click', async () => {
  const { page } = shell
  // No notification of a headless browser can be clicked.
  await page.evaluate(() => {
    // Stands in for the browser's class and keeps the latest instance on the window, where the
    // polling below finds it.
    class ShownNotification {
      onshow?: () => void
      onclick?: () => void
      readonly text: string
      constructor(title: string, { body }: NotificationOptions) {
        this.text = `${title}: ${body}`
        Object.assign(window, { shown: this })
        // Deferred, because the page can assign onshow only after the constructor has returned.
        setTimeout(() => this.onshow?.())
      }
      close() {}
    }
    Object.assign(window, { Notification: ShownNotification })
  })
  // Clicks as well as reads: every poll that finds a click handler schedules it and returns the
  // text. Until then the result is undefined and polling goes on. The timer lets the evaluation
  // return before the handler runs.
  const shown = () =>
    page.evaluate(() => {
      const notification = Reflect.get(window, 'shown') as { text: string; onclick?: () => void } | undefined
      if (notification?.onclick) setTimeout(notification.onclick)
      return notification?.onclick && notification.text
    })
  const body = JSON.stringify({ do: 'attention', session: 'Night shift Wismar', kind: 'needs_input' })
  // The page misses events until it listens, so this one is repeated.
  const needSomebody = setInterval(
    () => void fetch(`${server.url}/__control`, { method: 'POST', body }).catch(() => {}),
    1000,
  )
  await expect
    .poll(shown, { timeout: 20_000 })
    .toBe('Mira · Night shift Wismar: Waiting for your input')
    .finally(() => clearInterval(needSomebody))
  await page.getByText('High water is at').waitFor()
})

/**
 * These helpers look up the shell at each call, so they keep working after the restart replaces
 * it.
 */
const runtime = () => shell.page.evaluate(() => window.api!.desktop.runtimeState())
const reaches = (expected: Partial<DesktopRuntimeState>) =>
  expect.poll(runtime, { timeout: 10_000 }).toMatchObject(expected)
/**
 * Runs in the page, so the request carries the window's session and its current team. Method and
 * body cross over as arguments; without a body the second stays undefined, as a GET requires.
 */
const callServer = (method: string, body?: object) =>
  shell.page.evaluate(
    async ([method, body]) => {
      const headers = { 'X-Team-ID': localStorage.getItem('tavro.current_team_id') ?? '' }
      const answer = await fetch('/api/tavro/users/me/runtimes', { method, headers, body })
      return (await answer.json()) as { id: string; key: string; team_id: string; online: boolean }[]
    },
    [method, body && JSON.stringify(body)] as const,
  )
const isOnline = async () => (await callServer('GET'))[0]?.online

it('lends this computer to the team until it is paused, also after a restart', async () => {
  // The helper is typed for the list that GET returns, while POST answers with a single object,
  // hence the cast.
  const created = (await callServer('POST', { name: 'Studio' })) as unknown as {
    id: string
    key: string
    team_id: string
  }
  await shell.page.evaluate(
    ({ id, key, team_id }) =>
      window.api!.desktop.configureRuntime({ runtimeId: id, name: 'Studio', key, teamId: team_id }),
    created,
  )
  await reaches({ status: 'connected', runtimeName: 'Studio' })
  expect(await isOnline()).toBe(true)
  // The key may be stored only in a form that does not show it as plain text.
  expect(readFileSync(join(userData, 'remote-runtime.json'), 'utf8')).not.toContain(created.key)

  await shell.close()
  // Nothing is configured again here: the connection has to come from what the first shell saved.
  // Assigning the variable also makes the final cleanup close this shell.
  shell = await start()
  await reaches({ status: 'connected' })
  await shell.page.evaluate(() => window.api!.desktop.setRuntimePaused(true))
  await reaches({ status: 'stopped' })
  // Polled, since the server may notice the lost connection later than the window reports it.
  await expect.poll(isOnline).toBe(false)
})
