/** Keeps a copy of this device's preferences in the shell, to restore them when the browser storage was damaged. */
import type { ShellApi } from '@shared/bridge'
import { isText } from '@/utils/records'
import { safeLocalGet, safeLocalSet } from '@/utils/safe-storage'

const PREFERENCES = [
  'language',
  'theme',
  'color-scheme',
  'ui-font-family',
  'code-font-family',
  'ui-font-size-px',
  'code-font-size-px',
  'shiki-theme-light',
  'shiki-theme-dark',
  'mermaid-theme',
  'composer-send-key',
  'keyboard-shortcuts-overrides',
]
/** Set in a storage that still has its preferences; missing in one that was damaged. */
const KEPT_KEY = 'tavro:preferences-kept'

/**
 * Await it before the stores read their preferences. `restored` settles when the storage has back what a crash took: that
 * is newer than the shell's copy.
 */
export async function keepPreferences({ desktop }: ShellApi, restored: Promise<void>) {
  await restored
  const isWhole = safeLocalGet(KEPT_KEY) !== null
  const stored = PREFERENCES.map((key) => [key, safeLocalGet(key)])
  const copy = await desktop.keepPreferences(isWhole ? Object.fromEntries(stored) : null)
  for (const key of PREFERENCES) if (isText(copy[key])) safeLocalSet(key, copy[key])
  safeLocalSet(KEPT_KEY, '1')
}
