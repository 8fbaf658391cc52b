/*
 * Runs the whole start of the shell on a fake platform and checks the outcome through what that
 * platform records: windows with their calls, exit codes and dialogs. `start` swaps the
 * registration of updates for a stub that also supplies the sign-in, then returns the recorders
 * together with the pending start. A test either awaits `started` first, or acts while the start
 * is held up, as with launches that come too early. Requests from a page go through `request`,
 * with a sender whose window and frame the test chooses.
 */
import { expect, it, vi } from 'vitest'
import { startShell } from './start-shell'
import type { Platform } from './platform'
import { fakePlatform } from './platform/platform.fixtures'
import type { Shell } from './shell'
import { registerDesktopUpdates } from './updates/updates'

// Vitest hoists this call above the imports, so `start-shell` receives the mocked registration
// too.
vi.mock('./updates/updates', () => ({ registerDesktopUpdates: vi.fn() }))

const LINK = 'tavro-cloud://auth/callback?handoff_token=1'
const tray = { setMenu() {}, popUp() {} }

interface Start {
  platform?: Partial<Platform>
  argv?: string[]
  serverUrl?: string
  updates?: Partial<NonNullable<Shell['updates']>>
}

/** Starts the shell; `handled` collects the deep links that reached the sign-in. */
function start({ platform: overrides, argv = [], serverUrl = 'http://localhost:1', updates }: Start = {}) {
  const desktop = fakePlatform(overrides)
  const handled: string[] = []
  // `startUp` calls `registerSignIn` before `registerDesktopUpdates`, so the sign-in set here is
  // the one that stays on the shell and receives the links.
  vi.mocked(registerDesktopUpdates).mockImplementation((shell) => {
    shell.signIn = {
      handOffOAuthNavigation: () => false,
      handleDeepLink: async (link) => void handled.push(link),
    }
    // Without `updates` the member stays undefined, and `openFirstWindow` then takes it that no
    // install is under way.
    if (updates) {
      shell.updates = {
        recoverDesktopUpdate: async () => false,
        installDesktopUpdate: async () => {},
        installDesktopUpdateOnQuit: async () => false,
        ...updates,
      }
    }
  })
  const environment = { TAVRO_DESKTOP_BASE_URL: serverUrl }
  const started = startShell(desktop.platform, { rendererDir: '/page', buildBaseUrl: '', environment, argv })
  return { ...desktop, handled, started }
}

it('opens one window on the page', async () => {
  const { started, windows } = start()
  await started
  expect(windows).toHaveLength(1)
  expect(windows[0]!.calls).toEqual(['show', 'load tavro-app://app/'])
})

it('leaves everything to the instance that runs already', async () => {
  const { started, windows, exits } = start({ platform: { acquireInstanceLock: async () => false } })
  await started
  // The start returns right after asking the platform to quit, so the exit is awaited on its own.
  await vi.waitFor(() => expect(exits).toEqual([0]))
  expect(windows).toEqual([])
})

it('says why it could not start, and ends', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const showMessage = vi.fn(async () => 0)
  // The scheme is refused when `startUp` first asks for the server address, which is before any
  // window opens. That is why the list of windows stays empty and the exit code is 1.
  const { started, windows, exits } = start({ platform: { showMessage }, serverUrl: 'ftp://server' })
  await started
  expect(showMessage).toHaveBeenCalledWith(
    expect.objectContaining({ type: 'error', detail: 'Server URL must use http or https' }),
  )
  expect({ windows, exits }).toEqual({ windows: [], exits: [1] })
})

it('keeps links and launches that come during the start for the one window that it makes', async () => {
  // Holds the resolver of the pending recovery, which lets the test stop the start inside
  // `openFirstWindow` until it calls `recovered(false)`.
  let recovered: (isInstalling: boolean) => void = () => {}
  const recoverDesktopUpdate = () => new Promise<boolean>((resolve) => (recovered = resolve))
  const { started, windows, handled, launchAgain } = start({ updates: { recoverDesktopUpdate } })
  // The registration and the call of `recoverDesktopUpdate` happen in one synchronous run, so once
  // the mock has been called for this start, `recovered` is the real resolver.
  await vi.waitFor(() => expect(registerDesktopUpdates).toHaveBeenCalled())
  // The link queue is still closed here, so a launch without a link is ignored. Of the two links
  // that follow, the later one is kept.
  launchAgain([])
  launchAgain(['/app', `${LINK}&old`])
  launchAgain(['/app', LINK])
  recovered(false)
  await started

  expect(windows).toHaveLength(1)
  // The window is there, but the link waits until its page has loaded.
  expect(handled).toEqual([])
  windows[0]!.finishLoading()
  await vi.waitFor(() => expect(handled).toEqual([LINK]))
  expect(windows[0]!.calls).toContain('focus')
})

it('lets somebody who comes back from signing in go on, instead of restarting into an update', async () => {
  // Its answer of true would keep the window from opening, so the one window below also shows that
  // nobody asked.
  const recoverDesktopUpdate = vi.fn(async () => true)
  const { started, windows } = start({ argv: [LINK], updates: { recoverDesktopUpdate } })
  await started
  expect(recoverDesktopUpdate).not.toHaveBeenCalled()
  expect(windows).toHaveLength(1)
})

it('opens no window while an update installs, but one for a launch after a failed install', async () => {
  const recoverDesktopUpdate = vi.fn(async () => true)
  const { started, windows, launchAgain } = start({ updates: { recoverDesktopUpdate } })
  await started
  expect(windows).toEqual([])
  // The queue was opened even though the start ended without a window, so this launch is no longer
  // ignored and reveals a new one.
  launchAgain([])
  await vi.waitFor(() => expect(windows).toHaveLength(1))
})

it('says why it could not take its place as the only instance', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const showMessage = vi.fn(async () => 0)
  // The lock is taken inside the `try` of `startShell`, so a rejection ends like any other failed
  // start, with a message and code 1.
  const acquireInstanceLock = () => Promise.reject(new Error('the socket is a folder'))
  const { started, exits } = start({ platform: { showMessage, acquireInstanceLock } })
  await started
  expect(showMessage).toHaveBeenCalledWith(expect.objectContaining({ detail: 'the socket is a folder' }))
  expect(exits).toEqual([1])
})

it('hides when it is closed, and a second launch brings it back', async () => {
  const { started, windows, launchAgain } = start({ platform: { os: 'mac', createTray: () => tray } })
  await started
  const [first] = windows
  first!.window.close()
  expect(first!.calls.at(-1)).toBe('hide')
  launchAgain([])
  await vi.waitFor(() => expect(first!.calls.at(-1)).toBe('focus'))
  expect(windows).toHaveLength(1)
})

it('ends with its window where there is no tray to bring it back', async () => {
  // macOS alone doesn't keep the application running. Without `createTray` the last closed window
  // makes it quit.
  const { started, windows, exits } = start({ platform: { os: 'mac' } })
  await started
  windows[0]!.window.close()
  await vi.waitFor(() => expect(exits).toEqual([0]))
})

it('answers the page of its own window, and nobody else', async () => {
  const { started, windows, request } = start()
  await started
  const [{ window }] = windows as [(typeof windows)[0]]
  const frame = { url: 'tavro-app://app/', isMainFrame: true }
  const ask = (sender: Parameters<typeof request>[0]) => request(sender, 'desktop:server-status')

  expect(await ask({ window, frame })).toMatchObject({ baseUrl: 'http://localhost:1/api', managed: true })
  // The refusals below change one thing at a time: no window, no frame, a frame inside the page, a
  // foreign origin, and another host under the application's own scheme.
  const refusal = 'IPC request rejected from an untrusted renderer'
  await expect(ask({ frame })).rejects.toThrow(refusal)
  await expect(ask({ window })).rejects.toThrow(refusal)
  await expect(ask({ window, frame: { ...frame, isMainFrame: false } })).rejects.toThrow(refusal)
  await expect(ask({ window, frame: { ...frame, url: 'https://example.com/' } })).rejects.toThrow(refusal)
  await expect(ask({ window, frame: { ...frame, url: 'tavro-app://other/' } })).rejects.toThrow(refusal)
})

it('asks before a change of server drops unsaved files, and stays with them when it is not wanted', async () => {
  // Every server answers as healthy, so the change to port 2 can't fail for want of a reply.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ status: 'ok' }))
  // Answers each question with its cancel button, as a user does who wants to keep the files.
  const showMessage = vi.fn<Platform['showMessage']>(async ({ cancelId }) => cancelId)
  const { started, windows, platform, request } = start({ platform: { showMessage } })
  await started
  const frame = { url: `${platform.pageOrigin}/`, isMainFrame: true }
  const ask = (channel: string, argument?: unknown) =>
    request({ window: windows[0]!.window, frame }, channel, argument)
  await ask('window:set-unsaved-files', true)
  const same = { ok: true, baseUrl: 'http://localhost:1/api', changed: false }
  // The address in use is no change, so nothing is asked even though unsaved files exist.
  expect(await ask('desktop:connect-server', 'http://localhost:1')).toEqual(same)
  expect(showMessage).not.toHaveBeenCalled()
  // Here the question comes and is declined, so the reply still names port 1 with `changed:
  // false`.
  expect(await ask('desktop:connect-server', 'http://localhost:2')).toEqual(same)
  expect(showMessage).toHaveBeenCalledOnce()
  expect(await ask('desktop:server-status')).toMatchObject({ baseUrl: same.baseUrl })
})
