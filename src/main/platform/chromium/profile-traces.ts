/** Keeps the text of chats out of the browser's own records. */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Records for restoring a session. The browser encrypts the second folder only with a built-in key. */
const SESSION_RESTORE = ['Sessions', 'Sessions_Encrypted']

/**
 * These records hold page titles, typed values and the state of the closed window. The application never reads them.
 */
const SPENT = ['History', 'Top Sites', 'Web Data', 'Session Storage', ...SESSION_RESTORE].flatMap((name) => [
  name,
  `${name}-journal`,
])

/** A running browser can't be made to forget titles and typed values, so it must not record them. */
export const TRACELESS_PREFERENCES = {
  history: { saving_disabled: true },
  autofill: { profile_enabled: false },
}

/**
 * Call it only while no browser uses the profile: after its end, and before its start, since the last one may have
 * crashed.
 */
export function removeSpentRecords(profileFolder: string) {
  const pathOf = (name: string) => join(profileFolder, 'Default', name)
  try {
    for (const name of SPENT) rmSync(pathOf(name), { recursive: true, force: true, maxRetries: 3 })
    // No setting turns session restore off. With a file in each folder's place, the browser goes on without it.
    for (const name of SESSION_RESTORE) writeFileSync(pathOf(name), '')
  } catch (error) {
    console.error('[profile] removing traces failed', error)
  }
}
