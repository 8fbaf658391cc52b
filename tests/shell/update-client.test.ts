/*
 * Checks the update client on a `TestUpdater` directly, without a shell or a page. One test lets a
 * feed stay silent until the time limit, and the other hands a finished download from one client
 * to the next. `updateClient` collects what was reported as downloaded, and two clients given the
 * same folder share a cache, as two runs of the application would.
 */
import { rmSync } from 'node:fs'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import type { UpdateDescription, UpdateListeners } from '../../src/main/platform'
import { createUpdateClient } from '../../src/main/platform/electron/update-client'
import { startApiServer, temporaryFolder } from './support'
import { FEED_FILES, startFeed, TestUpdater } from './update-feed'

afterEach(() => void vi.useRealTimers())

function updateClient(folder: string) {
  const downloaded: UpdateDescription[] = []
  const listeners: UpdateListeners = {
    onChecking() {},
    onAvailable() {},
    onNotAvailable() {},
    onProgress() {},
    onDownloaded: (update) => void downloaded.push(update),
    onError() {},
  }
  const client = createUpdateClient(new TestUpdater({ folder, quit() {}, install() {} }), true)
  client.listen(listeners)
  return { client, downloaded }
}

function folder() {
  const path = temporaryFolder()
  onTestFinished(() => rmSync(path, { recursive: true, force: true }))
  return path
}

it('waits no longer than 30 s for a feed', async () => {
  let isAsked = false
  const silent = await startApiServer({})
  onTestFinished(silent.close)
  for (const name of FEED_FILES) {
    // Takes the request and never replies. All names are covered because the one asked for depends
    // on the system.
    silent.answers[`/${name}`] = () => void (isAsked = true)
  }
  const { client } = updateClient(folder())
  client.useFeed(`${silent.url}/`)
  // Has to come before `check`, so that the limit is set on the fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Turns both outcomes into text at once, so the rejection is already handled when the clock
  // moves.
  const failure = client.check().then(
    () => 'answered',
    (error: Error) => error.message,
  )
  await vi.waitFor(() => expect(isAsked).toBe(true))
  vi.advanceTimersByTime(30_000)
  expect(await failure).toBe('Update check timed out after 30 seconds.')
})

it('takes what the last run had downloaded out of its cache, without the feed', async () => {
  const cache = folder()
  const feed = await startFeed()
  const first = updateClient(cache)
  first.client.useFeed(`${feed.url}/`)
  await (
    await first.client.check()
  )?.download?.finished
  // Only what survives JSON is passed on, as with a description saved between runs.
  const saved = JSON.parse(JSON.stringify(first.downloaded[0])) as UpdateDescription
  feed.close()

  const second = updateClient(cache)
  second.client.useSavedUpdate(`${feed.url}/`, saved)
  await (
    await second.client.check()
  )?.download?.finished
  expect(second.downloaded).toMatchObject([{ version: '2.0.0' }])
})
