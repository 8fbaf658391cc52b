/**
 * The browser's local and session storage are logs: what the page removes stays readable in their files until all of
 * the storage is cleared. Once the page has removed a user's data, a blank document is therefore loaded before the next
 * page. It holds what the page has left (the preferences) in memory, has the storage cleared, and puts it back. No code
 * of the page runs meanwhile, so nothing reads or writes the storage while it is empty.
 *
 * A crash or a reload may come first, even before the page has removed anything. The next page then finds an empty
 * storage, and the shell's copy brings the preferences back.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeOwnerFile } from '../json-file'
import type { Platform } from '../platform'

const SIGN_IN_PATH = '/login'
const START_PATH = '/'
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
    await fetch('${WIPE_PATH}', { method: 'POST', signal: AbortSignal.timeout(${WIPE_TIMEOUT_MS}) })
  } finally {
    for (const [storage, items] of kept) {
      for (const [key, value] of items) storage.setItem(key, value)
    }
    location.reload()
  }
</script>`

export type StorageWipe = ReturnType<typeof createStorageWipe>

type WipedPlatform = Pick<Platform, 'userDataFolder' | 'clearPageStorage' | 'clearPageTraces'>

export function createStorageWipe(platform: WipedPlatform) {
  const mark = join(platform.userDataFolder, 'storage-wipe-due')
  let isOverdue = existsSync(mark)
  let step: 'idle' | 'due' | 'document-served' | 'clearing' = isOverdue ? 'due' : 'idle'
  let nextPage = isOverdue ? START_PATH : SIGN_IN_PATH

  function setMark() {
    try {
      writeOwnerFile(mark, '')
    } catch (error) {
      console.error('[sign-out] a crash could leave the storage as it is', error)
    }
  }

  return {
    /** The page removes the user's keys only after the sign-out's answer, so the wipe waits for its next document. */
    schedule(path = SIGN_IN_PATH) {
      nextPage = path
      if (!platform.clearPageStorage) return
      step = 'due'
      setMark()
    },
    /** Undefined for every request that is no step of a scheduled wipe. */
    async answer(method: string, pathname: string): Promise<Response | undefined> {
      const isPage = method === 'GET' && [START_PATH, SIGN_IN_PATH].includes(pathname)
      if (step !== 'idle' && isPage && pathname !== nextPage) {
        // A reload or a crash came before the page had removed the user's data.
        step = 'due'
        isOverdue = true
        nextPage = pathname
      }
      if (step === 'due' && isPage) {
        step = 'document-served'
        const headers = { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' }
        return new Response(wipingDocument(isOverdue ? '' : 'localStorage, sessionStorage'), { headers })
      }
      if (step !== 'idle' && isPage) {
        // Only now is it sure that no crash has cut the clearing short.
        step = 'idle'
        isOverdue = false
        rmSync(mark, { force: true })
      }
      if (step !== 'document-served' || method !== 'POST' || pathname !== WIPE_PATH) return undefined
      step = 'clearing'
      try {
        if (isOverdue) await platform.clearPageTraces?.()
        await platform.clearPageStorage?.()
        return new Response(null, { status: 204 })
      } catch (error) {
        console.error('[sign-out] clearing the storage failed', error)
        return new Response(null, { status: 500 })
      }
    },
  }
}
