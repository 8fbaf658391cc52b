import { expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { reasoning, tool } from '@/store/chat/chat.fixtures'
import type { ChatAssistantTurn } from '@/store/chat/types'
import {
  getCollapseOpen,
  groupCollapseKey,
  MAX_OPEN_STATES,
  processBlockKey,
  reasoningCollapseKey,
  setCollapseOpen,
  toolCollapseKey,
} from './process-collapse'
import { createReasoningTimingStore, getReasoningDuration } from './reasoning-timing'
import { useReasoningTiming } from './useReasoningTiming'

it('names every block of every turn apart', () => {
  expect(processBlockKey(' abc ', tool(3))).toBe('3:abc/tool:3')
  expect(processBlockKey('  ', tool(3))).toBe('')
  expect(toolCollapseKey('abc', tool(3))).not.toBe(groupCollapseKey('abc', [tool(3)]))
  expect(groupCollapseKey('abc', [reasoning(3), tool(4)])).toBe('group/3:abc/reasoning:3')
  expect([groupCollapseKey('abc', []), reasoningCollapseKey('', reasoning(1))]).toEqual(['', ''])
})

it('forgets what was opened longest ago', () => {
  setCollapseOpen('first', true)
  setCollapseOpen('second', false)
  setCollapseOpen('', true)
  setCollapseOpen('first', true)
  for (let index = 2; index <= MAX_OPEN_STATES; index++) setCollapseOpen(`later ${index}`, true)
  expect(['first', 'second', ''].map(getCollapseOpen)).toEqual([true, undefined, undefined])
})

it('measures a thought from its first sight to its first end', () => {
  let now = 1000
  const store = createReasoningTimingStore(() => now, 2)
  const measured = (id: number) => store.getDuration('turn', reasoning(id))
  store.finalize('turn', reasoning(1))
  store.markSeen('turn', reasoning(1))
  now = 2500
  store.markSeen('turn', reasoning(1))
  expect(measured(1)).toBe(0)
  store.finalize('turn', reasoning(1))
  now = 9000
  store.finalize('turn', reasoning(1))
  store.markSeen('turn', reasoning(1))
  expect(measured(1)).toBe(1500)

  store.markSeen('turn', reasoning(2))
  store.finalize('turn', reasoning(2))
  store.markSeen('turn', reasoning(3))
  expect([measured(1), measured(2)]).toEqual([0, 1])
  store.markSeen(' ', reasoning(4))
  store.finalize(' ', reasoning(4))
  expect(store.getDuration(' ', reasoning(4))).toBe(0)
})

it('does not count a change of the clock as thinking', () => {
  vi.useFakeTimers()
  const store = createReasoningTimingStore()
  store.markSeen('turn', reasoning(1))
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  vi.advanceTimersByTime(2000)
  store.finalize('turn', reasoning(1))
  vi.useRealTimers()
  expect(store.getDuration('turn', reasoning(1))).toBe(2000)
})

/** Shows a thinking bot's turn for a while, at the end of which it may have an answer. */
async function watchTurn(id: string, isThinking: boolean, ms: number, isThinkingAfter = isThinking) {
  const turnOf = (streaming: boolean) =>
    ({ id, streaming, messages: [reasoning(1)] }) as unknown as ChatAssistantTurn
  const turn = shallowRef(turnOf(isThinking))
  const shown = effectScope()
  shown.run(() => useReasoningTiming(turn))
  vi.advanceTimersByTime(ms)
  turn.value = turnOf(isThinkingAfter)
  await nextTick()
  shown.stop()
}

it('measures a thought past a look at another chat, but not one that has ended meanwhile', async () => {
  vi.useFakeTimers()
  await watchTurn('long', true, 5000)
  vi.advanceTimersByTime(10_000)
  await watchTurn('long', true, 45_000, false)
  await watchTurn('left', true, 5000)
  vi.advanceTimersByTime(3_600_000)
  await watchTurn('left', false, 0)
  vi.useRealTimers()
  expect(['long', 'left'].map((id) => getReasoningDuration(id, reasoning(1)))).toEqual([60_000, 0])
})
