/** How long a bot thought, measured here while it did: not every model reports it. */
import type { ReasoningBlock } from '@/store/chat/types'
import { processBlockKey } from './process-collapse'
import { createRecentEntries } from './recent-entries'

const MAX_TIMINGS = 2048
type Timing = { startedAt: number } | { durationMs: number }
type Block = Pick<ReasoningBlock, 'id' | 'type'>

/** Thoughts aren't measured by the time of day, which may be set meanwhile and goes on while a laptop sleeps. */
const elapsed = () => Math.round(performance.now())

export function createReasoningTimingStore(now: () => number = elapsed, maximum = MAX_TIMINGS) {
  const timings = createRecentEntries<Timing>(maximum)
  return {
    markSeen(turnId: string, block: Block) {
      const key = processBlockKey(turnId, block)
      if (key && !timings.get(key)) timings.set(key, { startedAt: now() })
    },
    finalize(turnId: string, block: Block) {
      const key = processBlockKey(turnId, block)
      const timing = timings.get(key)
      if (timing && 'startedAt' in timing) {
        timings.set(key, { durationMs: Math.max(1, now() - timing.startedAt) })
      }
    },
    /** Gives up a thought whose end went unseen. */
    abandon(turnId: string, block: Block) {
      const key = processBlockKey(turnId, block)
      if ('startedAt' in (timings.get(key) ?? {})) timings.delete(key)
    },
    /** In milliseconds; 0 when it was not measured. */
    getDuration(turnId: string, block: Block): number {
      const timing = timings.get(processBlockKey(turnId, block))
      return timing && 'durationMs' in timing ? timing.durationMs : 0
    },
  }
}

export const {
  markSeen: markReasoningSeen,
  finalize: finalizeReasoning,
  abandon: abandonReasoning,
  getDuration: getReasoningDuration,
} = createReasoningTimingStore()
