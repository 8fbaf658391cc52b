/*
 * Checks that the shared state reads the user's record anew whenever a screen asks for it, with a
 * stubbed server that reports the entry as hidden.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { currentTeamId } from '@/lib/api-client'
import { useUserStore } from '@/store/user'
import { useChatExamplesUi } from './useChatExamplesUi'

afterEach(() => vi.unstubAllGlobals())

it('keeps the examples hidden after a sign-in that had expired', async () => {
  setActivePinia(createPinia())
  vi.stubGlobal('fetch', async () =>
    Response.json({ metadata: { chat_examples_sidebar_entry_hidden: true } }),
  )
  currentTeamId.value = 'north'
  const { sidebarEntryHidden } = useChatExamplesUi()
  await vi.waitFor(() => expect(sidebarEntryHidden.value).toBe(true))
  useUserStore().invalidateMe()
  // The team hasn't changed, so its watcher stays quiet; this second call is what fetches the
  // forgotten record.
  useChatExamplesUi()
  await vi.waitFor(() => expect(sidebarEntryHidden.value).toBe(true))
})
