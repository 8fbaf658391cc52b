/*
 * Checks the context figures of a session against a server with set answers, and the refresh after
 * a run against a fake cache. The first tests mount a bare component, since the composable needs a
 * setup to run in, and poll until the answer has arrived. The last one needs no component: it
 * drives the list of streaming sessions by hand and uses fake timers for the delayed read.
 */
import type { QueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { installTurnEndInvalidation, useSessionInfo } from './useSessionInfo'

const STATUS = 'GET /bots/b/sessions/s/status'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The answers object is returned as well, so that a test can change what the next read gets.
 */
async function start(status: object | number) {
  let info!: ReturnType<typeof useSessionInfo>
  const setup = () => {
    info = useSessionInfo({ botId: 'b', sessionId: 's', fallbackContextWindow: 100 })
    return () => null
  }
  const answers = { [STATUS]: status }
  await mountWithAnswers({ setup }, {}, answers)
  return { info, answers }
}

it('compacts once at a time, and then shows the new size', async () => {
  const told = vi.spyOn(toast, 'error')
  const { info, answers } = await start({ context_usage: { used_tokens: 150 } })
  await expect.poll(() => info.contextPercent).toBe(150)
  await info.runCompaction(() => Promise.reject(new Error('refused')))
  expect(told).toHaveBeenCalledOnce()

  answers[STATUS] = { context_usage: { used_tokens: 20 } }
  const compact = vi.fn(async () => {})
  // Both calls start before either ends. The second gets no release function from the store and
  // returns without running its callback.
  await Promise.all([info.runCompaction(compact), info.runCompaction(compact)])
  expect(compact).toHaveBeenCalledOnce()
  await expect.poll(() => info.contextPercent).toBe(20)
})

it('shows no share when the status cannot be read', async () => {
  const { info } = await start(503)
  await expect.poll(() => info.hasFailed).toBe(true)
  expect(info.contextWindow).toBeUndefined()
})

it('reads a session again when its run ends, and once more a moment later', async () => {
  vi.useFakeTimers()
  const refreshed: string[] = []
  const cache = {
    // Applies the predicate to the keys of two sessions, so the list shows which of them each call
    // would hit.
    async invalidateQueries({
      key: [head],
      predicate,
    }: {
      key: string[]
      predicate: (entry: object) => boolean
    }) {
      refreshed.push(
        ...['one', 'two'].filter((id) => predicate({ key: [head, 'b', id] })).map((id) => `${head} ${id}`),
      )
    },
  } as unknown as QueryCache
  const streaming = ref(['one', 'two'])
  installTurnEndInvalidation(streaming, cache)
  // The second call must change nothing for the same cache; two watchers would double each entry
  // below.
  installTurnEndInvalidation(streaming, cache)
  // The watcher is only made in a microtask, so a change before this wait would go unseen.
  await nextTick()
  streaming.value = ['two']
  await nextTick()
  expect(refreshed).toEqual(['session-status one', 'context-lifecycle one'])
  vi.advanceTimersByTime(1500)
  // Two reads at once and two more after 1500 ms.
  expect(refreshed).toHaveLength(4)
})
