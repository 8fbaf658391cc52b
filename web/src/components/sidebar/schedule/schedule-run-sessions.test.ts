import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import ScheduleRunSessions from './schedule-run-sessions.vue'

vi.mock('@/store/chat-list', () => ({ useChatStore: () => ({}) }))
vi.mock('@/store/unread', () => ({ useUnreadStore: () => ({ entryOf() {} }) }))
vi.mock('@/store/workspace-tabs', () => ({ useWorkspaceTabsStore: () => ({}) }))
// A schedule with endless runs, named by their place.
vi.mock('@tavro/sdk', async (original) => ({
  ...(await original<object>()),
  async getBotsByBotIdScheduleByIdSessions({ query }: { query: { limit: number; cursor?: string } }) {
    const from = Number(query.cursor ?? 0)
    const ids = Array.from({ length: query.limit }, (_, index) => `run-${from + index}`)
    const items = ids.map((id) => ({ log_id: id, session_id: id }))
    return { data: { items, next_cursor: String(from + query.limit) } }
  },
}))

it.each([
  ['run-0', 4, 1],
  ['run-20', 28, 1],
  ['run-44', 44, 0],
])('looks for %s in %i runs', async (focusSessionId, shown, scrolls) => {
  await i18nReady
  const scroll = vi.spyOn(Element.prototype, 'scrollIntoView')
  const list = mount(ScheduleRunSessions, {
    props: { botId: 'mira', scheduleId: 'tides', scheduleName: 'Tides', revision: 0, focusSessionId },
    global: { plugins: [i18n] },
  })
  await flushPromises()
  expect(list.emitted('focused')).toHaveLength(1)
  expect(list.findAll('[data-session-id]')).toHaveLength(shown)
  expect(scroll).toHaveBeenCalledTimes(scrolls)
  list.unmount()
})
