/*
 * Runs the viewing composable in a Vue effect scope against a mocked unread store, and checks when
 * a session counts as viewed and when `markRead` is called. `focus` changes what
 * `document.hasFocus` reports before it fires the window event, and `raise` swaps in a single
 * entry with a new `attentionAt`. The scope, the focus flag and the store are shared, so they are
 * reset before each case.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowReactive } from 'vue'
import { isSessionViewed, useSessionViewing } from './useSessionViewing'

const unread = shallowReactive({ entries: new Map<string, object>(), markRead: vi.fn() })
// The mock is hoisted above the `const`; this works because `unread` is read only when the
// returned function is called.
vi.mock('@/store/unread', () => ({ useUnreadStore: () => unread }))

let focused = true
let scope = effectScope()
beforeEach(() => {
  focused = true
  scope = effectScope()
  unread.entries = new Map()
  unread.markRead.mockReset()
  vi.spyOn(document, 'hasFocus').mockImplementation(() => focused)
})
afterEach(() => scope.stop())

async function focus(value: boolean) {
  focused = value
  window.dispatchEvent(new Event(value ? 'focus' : 'blur'))
  await nextTick()
}
async function raise(id: string, { marked = false, kind = 'reply' } = {}) {
  unread.entries = new Map([[id, { attentionAt: new Date().toISOString(), marked, kind }]])
  await nextTick()
}

it('reads what needs the person once they look at it', async () => {
  const active = ref(true)
  scope.run(() => useSessionViewing('s1', active))
  expect(isSessionViewed('s1')).toBe(true)
  expect(isSessionViewed('s2')).toBe(false)

  await focus(false)
  expect(isSessionViewed('s1')).toBe(false)
  await raise('s1')
  expect(unread.markRead).not.toHaveBeenCalled()
  await focus(true)
  expect(unread.markRead).toHaveBeenCalledExactlyOnceWith('s1')

  active.value = false
  expect(isSessionViewed('s1')).toBe(false)
  scope.stop()
})

it('reads what arrives before their eyes at once, before any list can show it', () => {
  scope.run(() => useSessionViewing('s1', true))
  // Not awaited: `raise` swaps the entries before its first `await`, and the synchronous watcher
  // must have reacted by the time it returns.
  void raise('s1')
  expect(unread.markRead).toHaveBeenCalledExactlyOnceWith('s1')
})

it('leaves a question unread', async () => {
  const session = ref('s2')
  scope.run(() => useSessionViewing(session, true))
  await raise('s1', { kind: 'needs_input' })
  session.value = 's1'
  await nextTick()
  expect(unread.markRead).not.toHaveBeenCalled()
})

it('leaves unread what was marked so by hand, until it is opened anew', async () => {
  const session = ref('s1')
  scope.run(() => useSessionViewing(session, true))
  await raise('s1', { marked: true })
  await focus(false)
  await focus(true)
  expect(unread.markRead).not.toHaveBeenCalled()

  // Regaining the focus was no opening, so the mark held. Going to `s2` and back is one, and
  // overrides it.
  session.value = 's2'
  await nextTick()
  session.value = 's1'
  await nextTick()
  expect(unread.markRead).toHaveBeenCalledExactlyOnceWith('s1')
})
