import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { BgTaskBeacon } from '@/store/chat/runtime/background-tasks'
import LivePeekLine from '../../components/messages/live-peek-line.vue'
import { createBgTaskBeacons } from './useBgTaskBeacons'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const beacon = (taskId: string, fields: Partial<BgTaskBeacon> = {}): BgTaskBeacon => ({
  taskId,
  phase: 'active',
  visible: false,
  latestLine: taskId,
  scrollIntoView: vi.fn(),
  ...fields,
})

it('shows a finished task for four seconds, and never one that was not seen at work', () => {
  const { upsert, pill } = createBgTaskBeacons()
  upsert(beacon('old', { phase: 'done' }))
  expect(pill.value).toBeUndefined()
  upsert(beacon('a'))
  upsert(beacon('a', { phase: 'done' }))
  vi.advanceTimersByTime(3000)
  upsert(beacon('a', { phase: 'done' }))
  expect(pill.value).toMatchObject({ tone: 'done', count: 1 })
  vi.advanceTimersByTime(1000)
  expect(pill.value).toBeUndefined()
})

it('keeps a task that starts again, and leads to a running one first', () => {
  const { upsert, pill, scrollToOffscreen } = createBgTaskBeacons()
  const again = beacon('b')
  for (const each of [
    beacon('a'),
    beacon('b'),
    beacon('a', { phase: 'done' }),
    beacon('b', { phase: 'done' }),
    again,
  ])
    upsert(each)
  scrollToOffscreen()
  expect(again.scrollIntoView).toHaveBeenCalled()
  vi.advanceTimersByTime(5000)
  expect(pill.value).toEqual({ tone: 'running', count: 1, latestLine: 'b' })
})

it('counts a task as in sight while any view of it is', () => {
  const { report, pill } = createBgTaskBeacons()
  const [call, row] = [Symbol('call'), Symbol('row')]
  report(row, 'a', beacon('a', { visible: true }))
  report(call, 'a', beacon('a'))
  expect(pill.value).toBeUndefined()
  report(row, 'a')
  expect(pill.value?.count).toBe(1)
  report(call, 'a')
  expect(pill.value).toBeUndefined()
})

it('changes a live line once in an interval, and lets it enter anew only when it is another', async () => {
  const line = mount(LivePeekLine, { props: { text: '1' } })
  const { element } = line
  for (const text of ['12', '123', '1234']) await line.setProps({ text })
  expect(line.text()).toBe('12')
  await vi.advanceTimersByTimeAsync(240)
  expect([line.text(), line.element === element]).toEqual(['1234', true])
  await vi.advanceTimersByTimeAsync(300)
  await line.setProps({ text: 'other' })
  expect([line.text(), line.element === element]).toEqual(['other', false])
})
