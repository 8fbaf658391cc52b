import type { Platform } from './platform'

/** The process must be gone within 5 s of a quit, whatever hangs. The system needs a part of that to end it. */
export const QUIT_TIMEOUT_MS = 4500
/** The limit for stopping the runtime. The windows, which have data to save, get the rest. */
export const QUIT_CLEANUP_TIMEOUT_MS = 1000
/** The limit for an installer that has taken over, and replaces the application. No window is open meanwhile. */
export const INSTALLER_TIMEOUT_MS = 60_000

export interface QuitOptions {
  platform: Platform
  /** Answers nothing when there is no need to ask the user first, else whether they still want to quit. */
  confirmQuit?: () => Promise<boolean> | undefined
  stopRuntime: () => Promise<unknown>
  /** True when the installer takes over and ends the process. */
  installUpdate: () => Promise<boolean>
}

export type QuitSequence = ReturnType<typeof createQuitSequence>

/** Before the process ends, this computer's runtime connection stops and a downloaded update is installed. */
export function createQuitSequence({ platform, confirmQuit, stopRuntime, installUpdate }: QuitOptions) {
  let isQuitting = false
  let quitCleanupFinished = false
  let quitCleanupPromise: Promise<void> | undefined
  let quitPromise: Promise<void> | undefined
  let lastResort: NodeJS.Timeout | undefined

  function endWithin(ms: number) {
    clearTimeout(lastResort)
    lastResort = setTimeout(() => platform.exit(0), ms)
    lastResort.unref()
  }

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
    endWithin(QUIT_TIMEOUT_MS)
    await finishQuitCleanup()
    const installing = await installUpdate().catch((error: unknown) => {
      console.error('failed to install the update on quit', error)
      return false
    })
    if (installing) endWithin(INSTALLER_TIMEOUT_MS)
    else platform.quit()
  }

  async function quitOnceConfirmed(confirmation: Promise<boolean>) {
    if (!(await confirmation)) return
    isQuitting = true
    platform.quit()
  }

  platform.onBeforeQuit((event) => {
    const confirmation = isQuitting ? undefined : confirmQuit?.()
    if (confirmation) {
      event.preventDefault()
      void quitOnceConfirmed(confirmation)
      return
    }
    isQuitting = true
    if (quitCleanupFinished) return
    event.preventDefault()
    quitPromise ??= finishQuit()
  })

  return {
    isQuitting: () => isQuitting,
    markQuitting: () => void (isQuitting = true),
    finishQuitCleanup,
    /** Lets the application go on after an install that failed. */
    cancelQuit() {
      clearTimeout(lastResort)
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
