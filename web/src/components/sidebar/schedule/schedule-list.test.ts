import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent, effectScope, ref } from 'vue'
import type { ScheduleRunPage } from '@/composables/api/useScheduleRuns'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import { groupSchedules } from './schedule-groups'
import { type FetchRuns, useRunList } from './useRunList'
import { useScheduleList } from './useScheduleList'

afterEach(() => {
  vi.unstubAllEnvs()
})

function drawGroups(patterns: string[], timezone: string | undefined) {
  vi.stubEnv('TZ', 'Asia/Tokyo')
  const viewer = {
    now: new Date('2026-03-28T12:00+09:00'),
    locale: 'en',
    t: (key: string) => key.split('.').at(-1)!,
  }
  return groupSchedules(
    patterns.map((pattern) => ({ pattern })),
    timezone,
    viewer,
  ).map(
    ({ label, cards }) => `${label}: ${cards.map((card) => card.timeLabel || card.description).join(', ')}`,
  )
}

it("reads patterns in the bot's zone, and groups their runs by the viewer's day", () => {
  // Berlin is eight hours behind Tokyo until its clocks change on the 29th, then seven.
  const patterns = ['0 9 10 4 *', '0 9 * * 1', '1 16 * * *', '59 15 * * *', '0 9 * * *', 'never']
  expect(drawGroups(patterns, 'Europe/Berlin')).toEqual([
    'today: 17:00, 23:59',
    'tomorrow: 00:01',
    'Mon: 16:00',
    'Apr 10: 16:00',
  ])
})

it('lists all schedules without times while the zone is unknown', () => {
  expect(drawGroups(['0 9 * * *', 'never'], undefined)).toEqual(['title: At, never'])
  expect(drawGroups([], undefined)).toEqual([])
})

const page = (ids: string, nextCursor?: string) => ({
  items: ids.split('').map((log_id) => ({ log_id })),
  nextCursor,
})

function openRuns() {
  const fetchRuns = vi.fn<FetchRuns>()
  const list = effectScope().run(() => useRunList(fetchRuns))!
  return { list, fetchRuns, shown: () => list.runs.value.map(({ log_id }) => log_id).join('') }
}

it('pages without repeats, retries what failed, and refreshes as many runs as it shows', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { list, fetchRuns, shown } = openRuns()
  fetchRuns
    .mockResolvedValueOnce(page('abcd', 'd'))
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce(page('def', 'f'))
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce(page('zabcde', 'e'))
  await list.reload()
  await list.loadMore()
  expect([shown(), list.failed.value]).toEqual(['abcd', 'older'])
  await list.retry()
  expect(shown()).toBe('abcdef')
  await list.reload()
  await list.retry()
  expect(shown()).toBe('zabcde')
  const older = { limit: 8, cursor: 'd' }
  expect(fetchRuns.mock.calls.flat()).toEqual([{ limit: 4 }, older, older, { limit: 6 }, { limit: 6 }])
})

it('drops an older page that a refresh has overtaken', async () => {
  const { list, fetchRuns, shown } = openRuns()
  let answerLate!: (late: ScheduleRunPage) => void
  fetchRuns
    .mockResolvedValueOnce(page('abcd', 'd'))
    .mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)))
    .mockResolvedValueOnce(page('zabc', 'c'))
  await list.reload()
  const late = list.loadMore()
  await list.reload()
  answerLate(page('ef'))
  await late
  expect([shown(), list.nextCursor.value]).toEqual(['zabc', 'c'])
})

it('shows a switch as it was left, after a look at another view and another bot', async () => {
  const LIST = 'GET /bots/a/schedule'
  const schedule = { id: 's', enabled: false }
  const answers: Answers = { [LIST]: { items: [schedule] }, 'PUT /bots/a/schedule/s': {} }
  const [botId, isShown] = [ref('a'), ref(true)]
  let list!: ReturnType<typeof useScheduleList>
  const View = defineComponent(() => {
    list = useScheduleList({ botId, isShown, revision: ref(0) })
    return () => null
  })
  await mountWithAnswers(View, {}, answers)
  list.setEnabled(schedule, true)
  isShown.value = false
  await flushPromises()
  botId.value = 'b'
  await flushPromises()
  answers[LIST] = new Promise<object>(() => {})
  botId.value = 'a'
  isShown.value = true
  await flushPromises()
  expect(list.schedules.value.map(list.isEnabled)).toEqual([true])
})
