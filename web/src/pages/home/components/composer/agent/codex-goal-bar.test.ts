import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { followPresses } from '@/lib/meant-clicks'
import { clickAt } from '@/lib/meant-clicks.fixtures'
import CodexGoalBar from './codex-goal-bar.vue'

await i18nReady
enableAutoUnmount(afterEach)
afterEach(() => vi.useRealTimers())

const goal = (status: string, time_used_seconds = 10) => ({ objective: 'Ship it', status, time_used_seconds })
const show = (props: InstanceType<typeof CodexGoalBar>['$props']) =>
  mount(CodexGoalBar, { props, global: { plugins: [i18n] } })

it("counts the seconds of a run on from the server's figure, and only during a run", async () => {
  vi.useFakeTimers()
  const bar = show({ goal: goal('active'), streaming: true })
  await vi.advanceTimersByTimeAsync(3000)
  expect(bar.text()).toContain('13s')
  await bar.setProps({ goal: goal('active', 12) })
  await vi.advanceTimersByTimeAsync(2000)
  expect(bar.text()).toContain('14s')
  await bar.setProps({ streaming: false })
  await vi.advanceTimersByTimeAsync(5000)
  expect(bar.text()).toContain('12s')
})

it.each([
  ['active', ['Pause goal', 'Clear goal']],
  ['paused', ['Leave plan mode (disabled)', 'Clear goal']],
  ['complete', ['Clear goal']],
])('offers for a goal that is %s, while resuming is blocked, %j', (status, buttons) => {
  const bar = show({ goal: goal(status), resumeDisabled: true, resumeDisabledReason: 'Leave plan mode' })
  const offered = bar
    .findAll('button')
    .map(({ element }) => element.getAttribute('aria-label') + (element.disabled ? ' (disabled)' : ''))
  expect(offered).toEqual(buttons)
})

it('stays paused after a double click', async () => {
  followPresses()
  const bar = show({ goal: goal('active') })
  document.body.append(bar.element)
  clickAt(0, bar.get('button').element)
  await bar.setProps({ goal: goal('paused') })
  clickAt(900, bar.get('button').element)
  expect(bar.emitted('pause')).toHaveLength(1)
  expect(bar.emitted('resume')).toBeUndefined()
  clickAt(2000, bar.get('button').element)
  expect(bar.emitted('resume')).toHaveLength(1)
})

it('shows an error in place of the goal', async () => {
  const bar = show({ goal: goal('active'), error: 'No answer' })
  expect(bar.text()).toBe('No answer')
  await bar.get('button').trigger('click')
  expect(bar.emitted('dismissError')).toHaveLength(1)
})
