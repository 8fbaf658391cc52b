/*
 * Drives updates from the page of a running shell, through `window.api`, down to an updater that
 * reads a local feed. Each test gets its own feed, server and shell, started in that order because
 * the shell needs both addresses. Tests then steer the outcome by changing `feed` or `install`
 * while the shell runs. A check may answer while the download still goes on, so later states are
 * polled with `reaches`.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createUpdateClient } from '../../src/main/platform/electron/update-client'
import type { DesktopUpdateState } from '../../src/shared/updates'
import { startApiServer, startTestShell } from './support'
import { startFeed, TestUpdater } from './update-feed'

let feed: Awaited<ReturnType<typeof startFeed>>
let server: Awaited<ReturnType<typeof startApiServer>>
let shell: Awaited<ReturnType<typeof startTestShell>>
let installed: string[]
let install: (file: string) => void

beforeEach(async () => {
  installed = []
  install = (file) => void installed.push(file)
  feed = await startFeed()
  server = await startApiServer({ '/api/bots': (_request, response) => response.end('bots') })
  shell = await startTestShell({
    serverUrl: server.url,
    updateFeedUrl: feed.url,
    // Called before the shell starts, so the settings file is in place by then.
    abilities({ userDataFolder, quit }) {
      // Automatic checks are off: the tests start each one.
      writeFileSync(join(userDataFolder, 'desktop-updates.json'), '{"autoUpdate":false}')
      // The arrow looks up `install` at each call, so a test can replace it after the shell has
      // been started.
      const updater = new TestUpdater({ folder: userDataFolder, quit, install: (file) => install(file) })
      return { updateClient: createUpdateClient(updater, true) }
    },
  })
})
afterEach(async () => {
  await shell?.close()
  server?.close()
  feed?.close()
})

const check = () => shell.page.evaluate(() => window.api!.desktop.updates.check())
const state = () => shell.page.evaluate(() => window.api!.desktop.updates.getState())
const reaches = (expected: Partial<DesktopUpdateState>) =>
  expect.poll(state, { timeout: 20_000 }).toMatchObject(expected)

/** The window must go on working, whatever the update does. */
async function expectUsable() {
  // The relative address goes by way of the page's own origin, so the answer needs a living page
  // and a shell that still passes requests on to the server.
  expect(await shell.page.evaluate(async () => (await fetch('/api/bots')).text())).toBe('bots')
}

it('fetches a newer version while the page goes on, and restarts into it', async () => {
  let release: () => unknown = () => {}
  // Sends 150,000 of the 300,000 announced bytes and keeps the rest until `release`, so the
  // download is still open while the page is tried.
  feed.download = (response) => {
    response.write(feed.build.subarray(0, 150_000))
    release = () => response.end(feed.build.subarray(150_000))
  }
  await shell.page.evaluate(() => {
    // The list lives on the page's `window`, because values cross `evaluate` as copies and a later
    // call has to read it.
    const seen: string[] = []
    Object.assign(window, { seen })
    window.api!.desktop.updates.onStateChanged(({ status }) => seen.push(status))
  })
  expect(await check()).toMatchObject({
    status: 'downloading',
    latestVersion: '2.0.0',
    releaseNotes: 'Faster.',
  })
  await expectUsable()
  release()
  await reaches({ status: 'downloaded', progress: 100 })
  expect(await shell.page.evaluate(() => Reflect.get(window, 'seen') as string[])).toEqual(
    expect.arrayContaining(['checking', 'downloading', 'downloaded']),
  )

  // Not awaited, and its failure ignored: the shell ends during the call and may take the page
  // away before an answer.
  shell.page.evaluate(() => window.api!.desktop.updates.install()).catch(() => {})
  expect(await shell.ended).toBe(0)
  expect(readFileSync(installed[0]!).equals(feed.build)).toBe(true)
})

it('installs on quitting for somebody who wants updates by themselves', async () => {
  // No check is called here: switching the setting on has to start one by itself.
  await shell.page.evaluate(() => window.api!.desktop.updates.setAutoUpdate(true))
  await reaches({ status: 'downloaded' })
  shell.platform.quit()
  expect(await shell.ended).toBe(0)
  expect(installed).toHaveLength(1)
})

it('tells that nothing is newer', async () => {
  // `replace` changes only the first match, the version line. The feed then offers 1.2.3, which is
  // the version already running, while the file name keeps 2.0.0.
  feed.latest = feed.latest.replace('2.0.0', '1.2.3')
  expect(await check()).toMatchObject({ status: 'up-to-date', latestVersion: '1.2.3' })
})

it('says what is wrong with a feed, and recovers with it', async () => {
  const { latest } = feed
  // A web page instead of a feed, YAML that can't be parsed, and valid YAML whose version is no
  // version number.
  for (const broken of [
    '<!doctype html><title>Sign in</title>',
    'version: [',
    'version: newest\nfiles: []',
  ]) {
    feed.latest = broken
    expect(await check()).toMatchObject({ status: 'error' })
    await expectUsable()
  }
  feed.latest = latest
  await check()
  await reaches({ status: 'downloaded' })
})

it('keeps nothing of a download that breaks off or was changed on its way', async () => {
  const { download, build } = feed
  // Cuts the connection once 100,000 bytes are written, though the header announced 300,000.
  feed.download = (response) => response.write(build.subarray(0, 100_000), () => response.destroy())
  await check()
  await reaches({ status: 'error' })
  // The length is right and only the content differs, so the digest alone can tell.
  feed.download = (response) => response.end(Buffer.alloc(build.length, 'other'))
  await check()
  await reaches({ status: 'error' })
  expect((await state()).error).toContain('checksum')
  await expectUsable()
  feed.download = download
  await check()
  await reaches({ status: 'downloaded' })
})

it('comes back when the installer fails', async () => {
  install = () => {
    throw new Error('read-only file system')
  }
  await check()
  await reaches({ status: 'downloaded' })
  const failed = await shell.page.evaluate(() => window.api!.desktop.updates.install())
  expect(failed).toMatchObject({ status: 'error', error: 'read-only file system' })
  await expectUsable()
  const settings = readFileSync(join(shell.userData, 'desktop-updates.json'), 'utf8')
  // The attempt stays recorded in the settings although the installer threw.
  expect(JSON.parse(settings)).toMatchObject({ attemptedVersion: '2.0.0' })
})
