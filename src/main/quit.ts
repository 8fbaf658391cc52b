import type { Platform } from './platform'

/** A runtime connection that doesn't end must not keep the user from quitting. */
export const QUIT_CLEANUP_TIMEOUT_MS = 5000

export interface QuitOptions {
  platform: Platform
  stopRuntime: () => Promise<unknown>
  /** True when the installer takes over and ends the process. */
  installUpdate: () => Promise<boolean>
}

export type QuitSequence = ReturnType<typeof createQuitSequence>

/** Before the process ends, this computer's runtime connection stops and a downloaded update is installed. */
export function createQuitSequence({ platform, stopRuntime, installUpdate }: QuitOptions) {
  let isQuitting = false
  let quitCleanupFinished = false
  let quitCleanupPromise: Promise<void> | undefined
  let quitPromise: Promise<void> | undefined

  function finishQuitCleanup(): Promise<void> {
    quitCleanupPromise ??= (async () => {
      await Promise.race([stopRuntime(), timeout(QUIT_CLEANUP_TIMEOUT_MS)]).catch((error: unknown) =>
        console.warn('failed to stop desktop runtime during quit', error),
      )
      quitCleanupFinished = true
    })()
    return quitCleanupPromise
  }

  async function finishQuit() {
    await finishQuitCleanup()
    const installing = await installUpdate().catch((error: unknown) => {
      console.error('failed to install the update on quit', error)
      return false
    })
    if (!installing) platform.quit()
  }

  platform.onBeforeQuit((event) => {
    isQuitting = true
    if (quitCleanupFinished) return
    event.preventDefault()
    quitPromise ??= finishQuit()
  })

  return {
    isQuitting: () => isQuitting,
    markQuitting: () => void (isQuitting = true),
    finishQuitCleanup,
    /** Back to work after an install that failed. */
    cancelQuit() {
      isQuitting = false
      quitCleanupFinished = false
      quitCleanupPromise = undefined
      quitPromise = undefined
    },
  }
}

function timeout(ms: number): Promise<never> {
  return new Promise((_, reject) => {
    setTimeout(() => reject(new Error(`no end within ${ms} ms`)), ms).unref()
  })
}
