import { mount } from '@vue/test-utils'
import { createPinia, defineStore, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { type UnreadEntry, useUnreadStore } from '@/store/unread'
import { attentionAge } from './attention-age'
import NeedsYouInbox from './needs-you-inbox.vue'

beforeEach(async () => {
  await i18nReady
  setActivePinia(createPinia())
  defineStore('chat', () => ({ bots: [{ id: 'mira', display_name: 'Mira' }] }))()
})

/** Sets the unread entries, the newest first. */
async function setUnread(entries: Partial<UnreadEntry>[]) {
  const whole = entries.map((entry, index): UnreadEntry => {
    const attentionAt = new Date(Date.UTC(2026, 0, 20 - index)).toISOString()
    const names = { sessionId: `s${index}`, title: `Chat ${index}`, botId: 'mira' }
    return { ...names, kind: 'reply', marked: false, attentionAt, readThrough: attentionAt, ...entry }
  })
  useUnreadStore().entries = new Map(whole.map((entry) => [entry.sessionId, entry]))
  await nextTick()
}

function mountInbox() {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:all(.*)', component: {} }],
  })
  const inbox = mount(NeedsYouInbox, { global: { plugins: [i18n, router] } })
  const names = () => inbox.findAll('li button').map((row) => row.attributes('aria-label'))
  return { inbox, router, names }
}

it('shows five rows until asked for all, and five again after the list was short', async () => {
  const { inbox, names } = mountInbox()
  const seven = [{}, {}, {}, {}, {}, { kind: 'failed' }, {}]
  await setUnread(seven)
  expect(names()).toHaveLength(5)
  expect(inbox.get('h2 [data-slot=badge-count]').classes()).toContain('bg-destructive')
  await inbox.get('[data-slot=text-button]').trigger('click')
  expect(names()).toHaveLength(7)

  await setUnread(seven.slice(2))
  await setUnread(seven)
  expect(names()).toHaveLength(5)
})

it('gives the runs of a schedule one row, which speaks for the worst and opens the newest', async () => {
  const { inbox, router, names } = mountInbox()
  await setUnread([
    { scheduleId: 'daily', kind: 'update' },
    { botId: 'gone' },
    { scheduleId: 'daily', kind: 'failed' },
  ])
  expect(names()).toEqual(['Chat 0, Mira, Scheduled task, Run failed, 2 unread', 'Chat 1, Bots, Reply ready'])
  await inbox.get('li button').trigger('click')
  await expect
    .poll(() => router.currentRoute.value.fullPath)
    .toBe('/bot/mira?session=s0&notice=1&schedule=daily')
})

it('asks for the names that chats have got since', async () => {
  vi.useFakeTimers()
  mountInbox()
  const refetch = vi.spyOn(useUnreadStore(), 'refetch').mockResolvedValue()
  await setUnread([{}])
  vi.advanceTimersByTime(40_000)
  expect(refetch).not.toHaveBeenCalled()
  await setUnread([{}, { title: '' }])
  vi.advanceTimersByTime(40_000)
  expect(refetch).toHaveBeenCalled()
  vi.useRealTimers()
})

it('calls a kind that it does not know an update', async () => {
  const { names } = mountInbox()
  await setUnread([{ kind: 'mentioned' }])
  expect(names()).toEqual(['Chat 0, Mira, Update'])
})

it.each([
  [-20_000, 'now'],
  [59_999, 'now'],
  [60_000, '1m'],
  [7_199_999, '1h'],
  [604_799_999, '6d'],
  [604_800_000, '3/8'],
])('tells an age of %i ms as %s', (elapsed, text) => {
  const at = new Date(2026, 2, 8, 12)
  expect(attentionAge(at.toISOString(), { now: at.getTime() + elapsed, locale: 'en', justNow: 'now' })).toBe(
    text,
  )
})
