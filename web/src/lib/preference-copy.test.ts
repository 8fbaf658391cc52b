/*
 * Runs `keepPreferences` against a fake shell with an older copy and a restore that ends a tick
 * later, so reading the storage too early would bring 'light' back.
 */
import { expect, it } from 'vitest'
import type { ShellApi } from '@shared/bridge'
import { keepPreferences } from './preference-copy'

it('prefers what came back after a crash to the older copy of the shell', async () => {
  let copy: Record<string, unknown> = { theme: 'light' }
  const desktop = {
    async keepPreferences(preferences: Record<string, unknown> | null) {
      // Null asks for the copy; a record replaces it, and the empty answer overwrites nothing.
      if (!preferences) return copy
      copy = preferences
      return {}
    },
  }
  async function restore() {
    await Promise.resolve()
    localStorage.setItem('theme', 'dark')
    localStorage.setItem('tavro:preferences-kept', '1')
  }
  await keepPreferences({ desktop } as unknown as ShellApi, restore())
  expect(localStorage.getItem('theme')).toBe('dark')
  expect(copy.theme).toBe('dark')
})
