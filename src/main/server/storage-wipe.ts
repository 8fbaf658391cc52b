/**
 * The browser's local and session storage are logs: what the page removes stays readable in their files until all of
 * the storage is cleared. Once the page has removed a user's data, a blank document is therefore loaded before the next
 * page. It holds what the page has left (the preferences) in memory, has the storage cleared, and puts it back. No code
 * of the page runs meanwhile, so nothing reads or writes the storage while it is empty.
 *
 * A crash or a reload may come first, even before the page has removed anything. The next page then finds an empty
 * storage, and the shell's copy brings the preferences back.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as setTimeoutAsync } from 'node:timers/promises'
import { writeOwnerFile } from '../json-file'
import type { Platform } from '../platform'

const PAGE_PATHS = ['/', '/login']
const WIPE_PATH = '/wipe-storage'
const WIPE_TIMEOUT_MS = 20_000

const wipingDocument = (keptStorages: string) => `<!doctype html>
<title>Tavro</title>
<script src="/pre-paint.js"></script>
<style>.dark { color-scheme: dark }</style>
<script type="module">
  const kept = [${keptStorages}].map((storage) => [storage, Object.entries(storage)])
  // Otherwise this document would still hold the old values, and writing an equal one stores nothing.
  for (const storage of [localStorage, sessionStorage]) storage.clear()
  try {
    await fetch('${WIPE_PATH}', { method: 'POST' })
  } finally {
    for (const [storage, items] of kept) {
      for (const [key, value] of items) storage.setItem(key, value)
    }
    location.reload()
  }
</script>`

export type StorageWipe = ReturnType<typeof createStorageWipe>

type WipedPlatform = Pick<
  Platform,
  'userDataFolder' | 'clearCookies' | 'clearPageStorage' | 'clearPageTraces'
>

/** What the mark says when somebody stays signed in. A sign-out leaves it empty, which also fits on a full disk. */
const SIGNED_IN = 'signed in'

/** `serverUrl` names the cookies that a sign-out removes. */
export function createStorageWipe(platform: WipedPlatform, serverUrl: () => string) {
  const mark = join(platform.userDataFolder, 'storage-wipe-due')
  let marked = readMark()
  /** Whether the page had no time to remove the user's data. */
  let isOverdue = marked !== undefined
  let step: 'idle' | 'due' | 'document-served' | 'clearing' = isOverdue ? 'due' : 'idle'
  let nextPage: string | undefined
  let clearing: Promise<boolean> | undefined

  function readMark() {
    try {
      return readFileSync(mark, 'utf8')
    } catch {
      return undefined
    }
  }

  /** Undefined removes the mark. */
  function setMark(text: string | undefined) {
    marked = text
    try {
      if (text === undefined) rmSync(mark, { force: true })
      else writeOwnerFile(mark, text)
    } catch (error) {
      console.error('[sign-out] the next start may not know whether the storage is clean', error)
    }
  }

  async function clear() {
    try {
      if (isOverdue) await platform.clearPageTraces?.()
      await platform.clearPageStorage?.()
      return true
    } catch (error) {
      console.error('[sign-out] clearing the storage failed', error)
      return false
    }
  }

  async function clearOverdueCookies() {
    if (!isOverdue || marked === SIGNED_IN) return
    await platform
      .clearCookies(serverUrl())
      .catch((error: unknown) => console.error('[sign-out] clearing the cookies failed', error))
  }

  return {
    isUnderWay: () => step === 'document-served' || step === 'clearing',
    /**
     * The page loads `path` once it has removed the user's data. Any other document comes too early, and finds nothing.
     */
    schedule(path: string, { isSignOut = false } = {}) {
      if (!platform.clearPageStorage) return
      nextPage = path
      step = 'due'
      setMark(isSignOut ? '' : SIGNED_IN)
    },
    /** Undefined for every request that is no step of a scheduled wipe. */
    async answer(method: string, pathname: string): Promise<Response | undefined> {
      const isPage = method === 'GET' && PAGE_PATHS.includes(pathname)
      if (isPage && (step === 'due' || step === 'document-served')) {
        // After a reload, the document that held the preferences has gone as well.
        if (step === 'document-served' || pathname !== nextPage) isOverdue = true
        step = 'document-served'
        await clearOverdueCookies()
        const headers = { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' }
        return new Response(wipingDocument(isOverdue ? '' : 'localStorage, sessionStorage'), { headers })
      }
      if (isPage && step === 'clearing') {
        // A reload may come before the end, and what the page stores would be cleared too.
        await clearing
        // Only now is it sure that no crash has cut the clearing short.
        step = 'idle'
        isOverdue = false
        setMark(undefined)
      }
      if (step !== 'document-served' || method !== 'POST' || pathname !== WIPE_PATH) return undefined
      step = 'clearing'
      const giveUp = setTimeoutAsync(WIPE_TIMEOUT_MS, false, { ref: false })
      clearing = Promise.race([clear(), giveUp])
      return new Response(null, { status: (await clearing) ? 204 : 500 })
    },
  }
}
