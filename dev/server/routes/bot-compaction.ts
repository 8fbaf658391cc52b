/*
 * Serves the compaction history of a bot in pages, from sample logs made up for two bots. Any
 * other bot gets an empty list with a total of 0.
 */
import type { CompactionLog } from '@tavro/sdk'
import { limitOf, pageOf } from '../core/paging'
import { dataPlane, get } from '../core/route'
import { slice } from '../core/state'
import { botIds } from '../world/bots'

const HOUR_MS = 3600_000

/**
 * A higher index is an older run: index 0 started 2 hours ago, index 1 19 hours less 421 seconds
 * ago. Runs last from 640 ms to under 9640 ms; index 7 gives 640 + 9590 % 9000 = 1230 ms.
 */
function seededLog(index: number): CompactionLog {
  const start = Date.now() - (index * 17 + 2) * HOUR_MS + index * 421_000
  const log = {
    id: `compaction-${index}`,
    started_at: new Date(start).toISOString(),
    completed_at: new Date(start + 640 + ((index * 1370) % 9000)).toISOString(),
  }
  // Indexes 2, 11, 20, 29 and 38 fail, so the long list has five errors and the list of two has
  // none. A failed run carries no usage.
  if (index % 9 === 2) {
    const error_message =
      'summarize history: the provider answered 529 (overloaded)\ngave up after 3 attempts'
    return { ...log, status: 'error', error_message, request_id: `req_7f3a${index}c19` }
  }
  return {
    ...log,
    status: 'ok',
    usage: { input_tokens: 91_200 + index * 733, output_tokens: 1840 + index * 19 },
  }
}

/** Keyed by bot id, newest first. */
const logs = slice('compaction-logs', () => {
  const seeded = (length: number) => Array.from({ length }, (_, index) => seededLog(index))
  return new Map<string, CompactionLog[]>([
    [botIds.atlas, seeded(45)],
    [botIds.mira, seeded(2)],
  ])
})

export default dataPlane(
  get('/bots/{bot_id}/compaction/logs', { needs: 'manage' }, ({ state, bot, query }) => {
    const all = logs(state).get(bot.id) ?? []
    return { items: pageOf(all, query, limitOf(query, 50)), total_count: all.length }
  }),
)
