/**
 * The browser's stores are logs: what the page removes stays readable in their files. After a sign-out they are
 * therefore deleted once the browser has ended, and what the page still held goes back in at the next start.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { CDPSession, Page } from 'playwright-core'
import { isRecord } from '../../../shared/records'
import { readJsonFile, writeJsonFile } from '../../json-file'
import { PAGE_ORIGIN } from './page-address'

/** They hold page titles, typed values and the state of the closed window, and the application never reads them again. */
const SPENT = ['History', 'Top Sites', 'Web Data', 'Session Storage', 'Sessions'].flatMap((name) => [
  name,
  `${name}-journal`,
])
const LOCAL_STORAGE = 'Local Storage'

export function watchProfileTraces(profileFolder: string, page: Page, session: CDPSession) {
  const keptPath = join(profileFolder, 'kept-storage.json')
  /** A copy of the page's local storage, from the first sign-out on: a closed window can't be asked. */
  let kept: string[][] | undefined
  let isFollowing = false

  async function copyLocalStorage() {
    const storageId = { securityOrigin: PAGE_ORIGIN, isLocalStorage: true }
    try {
      kept = (await session.send('DOMStorage.getDOMStorageItems', { storageId })).entries
    } catch {
      // Between two documents, or closed: the last copy stands.
    }
  }

  async function followLocalStorage() {
    isFollowing = true
    session.on('DOMStorage.domStorageItemAdded', copyLocalStorage)
    session.on('DOMStorage.domStorageItemUpdated', copyLocalStorage)
    session.on('DOMStorage.domStorageItemRemoved', copyLocalStorage)
    // The changes that a document makes as it goes are not told.
    session.on('Page.frameNavigated', copyLocalStorage)
    session.on('Page.domContentEventFired', copyLocalStorage)
    await session.send('DOMStorage.enable')
    await copyLocalStorage()
  }

  const remove = (name: string) =>
    rmSync(join(profileFolder, 'Default', name), { recursive: true, force: true, maxRetries: 3 })

  return {
    /** Before the page's first load, while an empty document of its origin shows. */
    async restore() {
      const saved = readJsonFile(keptPath)
      if (!isRecord(saved)) return
      await page.waitForURL(`${PAGE_ORIGIN}/**`)
      await page.evaluate((items) => {
        for (const [key, value] of items) localStorage.setItem(key, String(value))
      }, Object.entries(saved))
      rmSync(keptPath)
    },
    async onSignOut() {
      await session.send('Network.clearBrowserCache')
      await session.send('Storage.clearDataForOrigin', { origin: PAGE_ORIGIN, storageTypes: 'indexeddb' })
      if (!isFollowing) await followLocalStorage()
    },
    onBrowserEnded() {
      try {
        SPENT.forEach(remove)
        if (!kept) return
        writeJsonFile(keptPath, Object.fromEntries(kept))
        remove(LOCAL_STORAGE)
      } catch (error) {
        console.error('[profile] removing traces failed', error)
      }
    },
  }
}
