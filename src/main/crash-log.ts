import type { Platform } from './platform'

/** A failure that nobody caught must not end the process: the window may still hold somebody's work. */
export function installMainProcessErrorHandlers(_platform: Platform) {
  process.on('uncaughtException', (error, origin) => console.error(`[main] ${origin}:`, error))
  process.on('unhandledRejection', (reason) => console.error('[main] unhandledRejection:', reason))
}

/** Without a window, a shell that only logged its failure would look as if it never started. */
export async function reportStartupFailure(platform: Platform, error: unknown) {
  console.error('[main] failed to start:', error)
  await platform
    .showMessage({
      type: 'error',
      message: 'Tavro could not start',
      detail: error instanceof Error ? error.message : String(error),
      buttons: ['OK'],
      cancelId: 0,
    })
    .catch((failure: unknown) => console.error('[main] failed to show error dialog', failure))
}
