/*
 * Pins down the update service through its timers, its saved settings, its states and the hooks it
 * calls. `fakeClient` plays the updater: a test sets what the feed offers and decides when a
 * download advances, finishes or fails. `start` puts the service on a settings file in a temporary
 * folder and records its states. The clock is faked, so `later` both moves time and lets pending
 * promises run. The tests go from scheduled checks through downloads and installs to the recovery
 * of an earlier download at the next start.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DesktopUpdateState } from '../../shared/updates'
import type { UpdateClient, UpdateDownload, UpdateListeners, UpdateOffer } from '../platform'
import { temporaryFolder } from '../temporary-folder.fixtures'
import { createUpdateService } from './update-service'

// Must come before the service is created, because a service left alone checks 3 s after its
// start.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const MINUTE = 60_000

/** An updater whose feed and downloads do what the test says. */
function fakeClient(running = '1.0.0') {
  // Set through `listen`, which the service has to call before its first check.
  let listeners: UpdateListeners
  let autoDownload = true
  // One entry for each download begun, in order, so the length also counts them.
  const downloads: { finish: () => void; fail: (error: unknown) => void; isCancelled: boolean }[] = []
  // The feed starts out offering the running version, so there is no update until a test raises
  // `latest`. `checks` counts failed checks too.
  const feed = { latest: running, failure: undefined as Error | undefined, checks: 0 }
  // The notes have several entries and stray blanks, so that joining and trimming show in the
  // result.
  const update = () => ({ version: feed.latest, releaseNotes: [{ note: ' Faster. ' }, { note: 'Calmer.' }] })

  function download(): UpdateDownload {
    // Taken when the download begins, so a later change of the feed doesn't alter what `finish`
    // reports.
    const described = update()
    const entry = { finish: () => {}, fail: (_error: unknown) => {}, isCancelled: false }
    downloads.push(entry)
    // The executor runs at once, so `fail` and `finish` are in place before the download is
    // returned.
    const finished = new Promise<void>((resolve, reject) => {
      entry.fail = reject
      entry.finish = () => {
        // The listener hears of the download before `finished` resolves, so whoever awaits the
        // promise finds the service already informed.
        listeners.onDownloaded(described)
        resolve()
      }
    })
    return {
      finished,
      // A cancelled download rejects like a failed one, so the service sees its own cancelling as
      // an error too.
      cancel() {
        entry.isCancelled = true
        entry.fail(new Error('cancelled'))
      },
    }
  }
  const client: UpdateClient = {
    listen: (given) => void (listeners = given),
    useFeed: vi.fn(),
    useSavedUpdate: vi.fn((_url, { version }) => void (feed.latest = version)),
    isActive: () => true,
    // Compares as text, which puts the versions used here in order because their parts have one
    // digit each.
    isNewer: (version) => version > running,
    setAutoDownload: (isOn) => void (autoDownload = isOn),
    async check(): Promise<UpdateOffer> {
      feed.checks++
      listeners.onChecking()
      // Makes the answer arrive in a later turn, so a test can't rely on a check being done at
      // once.
      await Promise.resolve()
      // A failure arrives twice, through the listener and as a rejection, and the service has to
      // count it as one.
      if (feed.failure) {
        listeners.onError(feed.failure)
        throw feed.failure
      }
      const isNewer = feed.latest > running
      if (!isNewer) listeners.onNotAvailable(update())
      else listeners.onAvailable(update())
      // A newer version alone starts no download. Automatic download must be on as well, otherwise
      // the service has to call `download` itself.
      return { isNewer, update: update(), download: isNewer && autoDownload ? download() : undefined }
    },
    download,
    quitAndInstall: vi.fn(),
  }
  return {
    client,
    feed,
    downloads,
    progress: (percent: number) => listeners.onProgress(percent),
    reportError: (error: unknown) => listeners.onError(error),
  }
}

/**
 * A string is written to the file as it stands, which allows for damaged content.
 */
type Saved = Record<string, unknown> | string

/**
 * Passing undefined for `desktop` gives a build that has no updater.
 */
function start(
  desktop: ReturnType<typeof fakeClient> | undefined,
  { saved, feedUrl = 'https://feed/' }: { saved?: Saved; feedUrl?: string } = {},
) {
  const settingsPath = join(temporaryFolder(), 'desktop-updates.json')
  // Without `saved` there is no file, as on a first run.
  if (saved !== undefined)
    writeFileSync(settingsPath, typeof saved === 'string' ? saved : JSON.stringify(saved))
  const hooks = {
    prepareToInstall: vi.fn(async () => {}),
    markQuitting: vi.fn(),
    installFailed: vi.fn(),
    quit: vi.fn(),
  }
  const states: DesktopUpdateState[] = []
  const service = createUpdateService({
    client: desktop?.client,
    feedUrl,
    settingsPath,
    currentVersion: '1.0.0',
    onStateChanged: (state) => void states.push(state),
    ...hooks,
  })
  return {
    service,
    hooks,
    states,
    status: () => service.getUpdateState().status,
    // Reads the file anew on each call, and throws as long as nothing has been saved.
    settings: () => JSON.parse(readFileSync(settingsPath, 'utf8')) as Record<string, unknown>,
  }
}

/**
 * The asynchronous form also runs promise callbacks between timers. Without it a check would start
 * but its outcome would not arrive.
 */
const later = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('checks 3 s after the start and then every hour', async () => {
  const desktop = fakeClient()
  const { status } = start(desktop)
  await later(2999)
  expect(desktop.feed.checks).toBe(0)
  await later(1)
  expect([desktop.feed.checks, status()]).toEqual([1, 'up-to-date'])
  await later(60 * MINUTE)
  expect(desktop.feed.checks).toBe(2)
})

it('tries again after 1, 5, 15 and then every 60 minutes, once for each failure', async () => {
  const desktop = fakeClient()
  const { service, states } = start(desktop)
  desktop.feed.failure = new Error('no route')
  await later(3000)
  // The check at 3 s is the first, so before the wait at index 0 has passed the count is 1, and
  // after it 2. The delay stays at 60 minutes once it is reached.
  for (const [index, minutes] of [1, 5, 15, 60, 60].entries()) {
    await later(minutes * MINUTE - 1)
    expect(desktop.feed.checks).toBe(index + 1)
    await later(1)
    expect(desktop.feed.checks).toBe(index + 2)
  }
  expect(service.getUpdateState()).toMatchObject({ status: 'error', error: 'no route' })
  // One check at the start and five repeats make six failures, and six error states although each
  // was reported twice.
  expect(states.filter(({ status }) => status === 'error')).toHaveLength(6)
  desktop.feed.failure = undefined
  // A success resets the delays. This is check 7, the hourly one fails as check 8, and check 9
  // follows after 1 minute, not 60.
  await service.checkForUpdate()
  desktop.feed.failure = new Error('no route')
  await later(60 * MINUTE)
  await later(MINUTE)
  expect(desktop.feed.checks).toBe(9)
})

it('downloads a newer version and installs it on request', async () => {
  const desktop = fakeClient()
  const { service, hooks, settings } = start(desktop)
  desktop.feed.latest = '2.0.0'
  expect(await service.checkForUpdate()).toMatchObject({
    status: 'downloading',
    latestVersion: '2.0.0',
    releaseNotes: 'Faster.\n\nCalmer.',
  })
  // Asking for an install before the download is complete changes nothing.
  expect(await service.installDesktopUpdate()).toMatchObject({ status: 'downloading' })
  desktop.progress(40.4)
  expect(service.getUpdateState().progress).toBe(40)
  desktop.downloads[0]!.finish()
  // The finished download is saved at once, so that the next start can install it if this run ends
  // first.
  expect(settings()).toMatchObject({ pending: { version: '2.0.0' }, attemptedVersion: null })

  await service.installDesktopUpdate()
  // The attempt is recorded too, by which a later start can tell that this version was tried
  // before.
  expect(settings()).toMatchObject({ attemptedVersion: '2.0.0' })
  expect(hooks.prepareToInstall).toHaveBeenCalledOnce()
  expect(desktop.client.quitAndInstall).toHaveBeenCalledExactlyOnceWith({ restart: true })
  // Once the installer has taken over, the hourly checks stop, so the count stays at the one made
  // by hand.
  await later(120 * MINUTE)
  expect(desktop.feed.checks).toBe(1)
})

it('keeps a ready download through later checks, and replaces it by a newer version', async () => {
  const desktop = fakeClient()
  const { service, status, settings } = start(desktop)
  desktop.feed.latest = '2.0.0'
  await service.checkForUpdate()
  desktop.downloads[0]!.finish()
  await service.checkForUpdate()
  desktop.feed.failure = new Error('no route')
  await service.checkForUpdate()
  // The fake would begin another download at the second check if automatic download were still on,
  // so a count of 1 shows that the service has switched it off. The failed check doesn't disturb
  // the ready state either.
  expect([status(), desktop.downloads.length]).toEqual(['downloaded', 1])

  desktop.feed.failure = undefined
  desktop.feed.latest = '3.0.0'
  await service.checkForUpdate()
  // The saved 2.0.0 is dropped as soon as 3.0.0 begins to download, so a restart in between finds
  // nothing pending.
  expect([status(), desktop.downloads.length, settings().pending]).toEqual(['downloading', 2, null])
  desktop.downloads[1]!.finish()
  expect(settings().pending).toMatchObject({ version: '3.0.0' })
})

it.each([true, false])(
  'gives a download up that stands still for 2 minutes (automatic: %s)',
  async (automatic) => {
    const desktop = fakeClient()
    const { service, status } = start(desktop, { saved: { autoUpdate: automatic } })
    desktop.feed.latest = '2.0.0'
    await service.checkForUpdate()
    // Each wait ends 1 ms short of the limit and any report starts it anew, so a slow download may
    // last nearly 20 minutes.
    for (let minute = 0; minute < 10; minute++) {
      await later(2 * MINUTE - 1)
      desktop.progress(minute)
    }
    expect(desktop.downloads[0]!.isCancelled).toBe(false)
    // Now the full 2 minutes pass without a report.
    await later(2 * MINUTE)
    expect(desktop.downloads[0]!.isCancelled).toBe(true)
    expect(service.getUpdateState().error).toBe(
      'Update download stopped making progress. Retry will follow automatically.',
    )
    await later(MINUTE)
    // Only automatic updates try again after a minute. A download started by hand stays failed
    // until somebody asks again.
    expect(status()).toBe(automatic ? 'downloading' : 'error')
  },
)

it('does nothing by itself when automatic updates are off', async () => {
  const desktop = fakeClient()
  const { service, settings, status } = start(desktop)
  service.setAutoUpdate(false)
  // Switching off saves at once and also cancels the check that was due after 3 s.
  expect(settings()).toEqual({ autoUpdate: false, pending: null, attemptedVersion: null })
  await later(120 * MINUTE)
  expect(desktop.feed.checks).toBe(0)
  desktop.feed.latest = '2.0.0'
  // A check made by hand still downloads the new version.
  await service.checkForUpdate()
  desktop.downloads[0]!.finish()
  // With automatic updates off, quitting leaves the ready download alone.
  expect(await service.installDesktopUpdateOnQuit()).toBe(false)
  expect(status()).toBe('downloaded')
  // Other types are refused instead of being read as true or false.
  expect(() => service.setAutoUpdate('yes')).toThrow(new TypeError('autoUpdate must be boolean'))
  expect(service.setAutoUpdate(true).status).toBe('downloaded')
  await later(0)
  // Switching on checks immediately, without waiting for the hour, and keeps the ready download.
  expect(desktop.feed.checks).toBe(2)
  expect(await service.installDesktopUpdateOnQuit()).toBe(true)
  // An install on quitting must not bring the application back, as the user has just ended it.
  expect(desktop.client.quitAndInstall).toHaveBeenCalledWith({ restart: false })
})

// The second entry serves the title alone. The third picks the way: true installs on request,
// false while quitting.
it.each([
  ['before', 'brings the application back', true],
  ['after', 'brings the application back', true],
  ['after', 'ends it all the same', false],
])('an install that fails %s the installer took over %s', async (moment, _outcome, restart) => {
  const desktop = fakeClient()
  const { service, hooks } = start(desktop)
  desktop.feed.latest = '2.0.0'
  await service.checkForUpdate()
  desktop.downloads[0]!.finish()
  // Fails before the installer is called. The other moment reports the error through the listener,
  // after `quitAndInstall`.
  if (moment === 'before') hooks.prepareToInstall.mockRejectedValueOnce(new Error('disk full'))
  await (restart ? service.installDesktopUpdate() : service.installDesktopUpdateOnQuit())
  if (moment === 'after') desktop.reportError(new Error('disk full'))
  expect(service.getUpdateState()).toMatchObject({ status: 'error', error: 'disk full' })
  // Counts the two hooks. A failed install on request calls `installFailed`, and one while
  // quitting calls `quit`, so that the application still ends.
  expect([hooks.installFailed, hooks.quit].map(({ mock }) => mock.calls.length)).toEqual(
    restart ? [1, 0] : [0, 1],
  )
  // After a failed install there are no checks by themselves for two hours, though one by hand
  // still works.
  await later(120 * MINUTE)
  expect(desktop.feed.checks).toBe(1)
  await service.checkForUpdate()
  expect(desktop.feed.checks).toBe(2)
})

const pending = { version: '2.0.0', path: 'tavro.AppImage' }

it('installs what the last run had downloaded before anything is shown', async () => {
  const desktop = fakeClient()
  const { service } = start(desktop, { saved: { autoUpdate: true, pending, attemptedVersion: null } })
  // Not awaited yet, because it settles only when the download does. The empty wait lets the check
  // begin that download.
  const recovering = service.recoverDesktopUpdate()
  await later(0)
  // The saved file takes the place of the feed for this check, and the fake then offers its
  // version, 2.0.0.
  expect(desktop.client.useSavedUpdate).toHaveBeenCalledWith('https://feed/', pending)
  desktop.downloads[0]!.finish()
  expect(await recovering).toBe(true)
  expect(desktop.client.quitAndInstall).toHaveBeenCalledWith({ restart: true })
})

it('lets the application start when that takes longer than 8 s, and never restarts it later', async () => {
  const desktop = fakeClient()
  const { service, status } = start(desktop, { saved: { autoUpdate: true, pending } })
  const recovering = service.recoverDesktopUpdate()
  await later(8000)
  expect(await recovering).toBe(false)
  // The usual feed is back in use, so later checks no longer look at the saved file.
  expect(desktop.client.useFeed).toHaveBeenLastCalledWith('https://feed/')
  // Finishing after the limit makes the update ready, but the window is open by now and nothing
  // may restart it.
  desktop.downloads[0]!.finish()
  await later(0)
  expect(status()).toBe('downloaded')
  expect(desktop.client.quitAndInstall).not.toHaveBeenCalled()
})

it('lets somebody go on at once who comes back from signing in', async () => {
  const desktop = fakeClient()
  const { service } = start(desktop, { saved: { autoUpdate: true, pending } })
  // The promise has already resolved, so the answer is false without the clock moving. The
  // download may still finish, but isn't installed.
  expect(await service.recoverDesktopUpdate(Promise.resolve())).toBe(false)
  await later(0)
  desktop.downloads[0]!.finish()
  await later(0)
  expect(desktop.client.quitAndInstall).not.toHaveBeenCalled()
})

// A pending version equal to the running 1.0.0 is forgotten. One that was already attempted is
// kept and shown as an error, which prevents an endless round of restarts. With automatic updates
// off it is kept without an error.
it.each([
  ['is in place by now', { pending: { version: '1.0.0' } }, null, 'idle'],
  ['was tried before', { pending, attemptedVersion: '2.0.0' }, '2.0.0', 'error'],
  ['nobody wants installed', { pending, autoUpdate: false }, '2.0.0', 'idle'],
])('starts as usual when the update %s', async (_case, saved, pendingVersion, expected) => {
  const desktop = fakeClient()
  const { service, status, settings } = start(desktop, { saved: { autoUpdate: true, ...saved } })
  expect(await service.recoverDesktopUpdate()).toBe(false)
  expect(status()).toBe(expected)
  expect((settings().pending as { version: string } | null)?.version ?? null).toBe(pendingVersion)
  await later(120 * MINUTE)
  // Two hours bring checks only in the case where nothing is pending any more.
  expect(desktop.feed.checks > 0).toBe(pendingVersion === null)
})

it('says why there are no updates', async () => {
  const noFeed = start(fakeClient(), { feedUrl: '' })
  // Without a feed nothing happens by itself, and a check by hand gives the reason.
  await later(120 * MINUTE)
  expect(await noFeed.service.checkForUpdate()).toMatchObject({
    status: 'unavailable',
    error: 'No update feed URL is configured.',
  })
  expect(await start(undefined).service.checkForUpdate()).toMatchObject({
    status: 'unavailable',
    error: 'Updater is not available for this build.',
  })
  const broken = fakeClient()
  // Throws once, while the service is being created. The check below configures the feed again,
  // succeeds and clears the error.
  vi.mocked(broken.client.useFeed).mockImplementationOnce(() => {
    throw new Error('bad address')
  })
  const { service, status } = start(broken)
  expect(service.getUpdateState().error).toBe('Failed to configure updater: bad address')
  await service.checkForUpdate()
  expect(status()).toBe('up-to-date')
})

it('goes on with the defaults when its file is damaged', async () => {
  // This is valid JSON with a value of the wrong type. The settings are refused, automatic updates
  // fall back to on, and the error shows until the check at 3 s succeeds.
  const { service, status } = start(fakeClient(), { saved: '{"autoUpdate":"maybe"}' })
  expect(service.getUpdateState()).toMatchObject({ error: 'Invalid update settings', autoUpdate: true })
  await later(3000)
  expect(status()).toBe('up-to-date')
})
