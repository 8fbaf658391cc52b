/*
 * Checks when the menu of a session offers to mark it as read. The unread and user stores are
 * filled by hand, with the session created by the current user where that matters. The menu's text
 * is read from the document's body.
 */
import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { i18n } from '@/i18n'
import { useUnreadStore } from '@/store/unread'
import { useUserStore } from '@/store/user'
import SessionMenu from './session-menu.vue'

// Both cases share the same times and flag, so the kind of the entry alone decides.
it.each([
  ['reply', true],
  ['needs_input', false],
])('offers to mark a session as read (%s: %s)', async (kind, isOffered) => {
  setActivePinia(createPinia())
  useUserStore().userInfo.id = 'me'
  const at = '2031-03-30T07:00:00Z'
  const entry = {
    sessionId: 's',
    botId: 'b',
    title: '',
    kind,
    attentionAt: at,
    readThrough: at,
    marked: false,
  }
  useUnreadStore().entries = new Map([['s', entry]])
  const session = { id: 's', type: 'chat', created_by_user_id: 'me' }
  const menu = mount(SessionMenu, {
    props: { session, isActive: false, anchor: document.body },
    global: { plugins: [i18n] },
  })
  // "Delete" shows that the menu has been rendered; without this wait, the check for a missing
  // item could pass too early.
  await vi.waitFor(() => expect(document.body.textContent).toContain('Delete'))
  expect(document.body.textContent.includes('Mark as read')).toBe(isOffered)
  // The next test reads the same body, so this menu must be gone by then.
  menu.unmount()
})

it('keeps its items in place when a new session turns out to be one that can be unread', async () => {
  setActivePinia(createPinia())
  useUserStore().userInfo.id = 'me'
  const session = { id: 's', type: 'chat' }
  const menu = mount(SessionMenu, {
    props: { session, isActive: false, anchor: document.body },
    global: { plugins: [i18n] },
  })
  await vi.waitFor(() => expect(document.body.textContent).toContain('Delete'))
  // The creator becomes known only while the menu is open. An item added now would shift the
  // others under the pointer.
  await menu.setProps({ session: { ...session, created_by_user_id: 'me' } })
  expect(document.body.textContent).not.toContain('Mark as')
  menu.unmount()
})
