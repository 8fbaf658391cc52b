/*
 * Runs the sidebar views against a test chat and a real store, with the stored choice put into
 * local storage before the store is created.
 */
import { expect, it } from 'vitest'
import { setActivePinia } from 'pinia'
import { nextTick } from 'vue'
import { createTestChat, createTestPinia } from '@/store/workspace-tabs/workspace-tabs.fixtures'
import { useSidebarViews } from './useSidebarViews'

it('keeps a stored files view while the bots load, and leaves it for a bot without files', async () => {
  window.localStorage.setItem('workspace-sidebar-view', 'files')
  window.localStorage.setItem('workspace-workbench-open', 'false')
  const world = createTestChat({ mira: ['workspace_read'], juno: ['chat'] })
  const { bots } = world.chat
  // Without bots the current one is not found, which is the state while they load.
  world.chat.bots = []
  const { pinia, store } = createTestPinia(world)
  setActivePinia(pinia)
  const { shownView } = useSidebarViews({ withMarketplace: true })
  expect(shownView.value).toBe('sessions')

  world.chat.bots = bots
  await nextTick()
  expect(shownView.value).toBe('files')

  // This bot lacks `workspace_read`, so the watcher writes the fallback into the store and the
  // workbench stays closed.
  await world.selectBot('juno')
  expect([store.sidebarView, store.workbenchOpen]).toEqual(['sessions', false])
})
