/*
 * Serves a bot's memory and the embedding model chosen for a team. The memory routes share the
 * object that `memoryOf` returns: its `entries` are what users list, edit, search and compact, and
 * its `ingested` set tells which lines of the markdown files were taken in. Status compares the
 * files with that set, ingest offers only the lines missing from it, and rebuild offers them all.
 */
import type { MemoryConfig } from '@tavro/sdk'
import type { Call } from '../core/call'
import { Failure, invalidField } from '../core/failure'
import { dataPlane, del, get, post, put } from '../core/route'
import { slice, type State } from '../core/state'
import { manyMemories } from '../seed/memories'
import { botOf } from '../world/bots'
import {
  compactMemories,
  graphOf,
  memoryOf,
  newMemory,
  readMemoryFiles,
  searchMemories,
  takeInLines,
} from '../world/memories'
import { usableModels } from '../world/models'
import { catalogToChange } from '../world/providers/access'
import { daysAgo, NORTHWIND } from '../world/teams'

const MANAGE = { needs: 'manage' } as const

/** Keyed by team id. */
const configs = slice('memory-configs', () => new Map<string, MemoryConfig>())

/**
 * Returns the entry itself, not a copy, so the caller can edit it in place. An unknown id ends the
 * request with 404.
 */
function entryOf({ state, bot }: Pick<Call, 'state' | 'bot'>, id: string) {
  const entry = memoryOf(state, bot).entries.find((known) => known.id === id)
  if (!entry) throw new Failure(404, 'http.not_found')
  return entry
}

export default dataPlane(
  get('/bots/{bot_id}/memory', MANAGE, ({ state, bot }) => ({ results: memoryOf(state, bot).entries })),

  get('/bots/{bot_id}/memory/status', ({ state, bot }) => {
    const { entries, ingested } = memoryOf(state, bot)
    const { fileCount, lines } = readMemoryFiles(state, bot)
    // One line that was not taken in is enough for `degraded`: with 12 lines in the files and 11
    // of them ingested, `source_count` is 12 and `degraded` is true.
    return {
      indexed_count: entries.length,
      edge_count: graphOf(entries).edges.length,
      markdown_file_count: fileCount,
      source_count: lines.length,
      degraded: lines.some((line) => !ingested.has(line)),
      can_manual_sync: true,
      pgvector: { ok: true },
      compact: { semantic: true },
    }
  }),

  get('/bots/{bot_id}/memory/graph', MANAGE, ({ state, bot }) => graphOf(memoryOf(state, bot).entries)),

  post('/bots/{bot_id}/memory', MANAGE, (call) => {
    const entry = newMemory(call.body('message').message)
    // New entries go to the front, so the list shows them first.
    memoryOf(call.state, call.bot).entries.unshift(entry)
    return { results: [entry] }
  }),

  put('/bots/{bot_id}/memory/{memory_id}', MANAGE, (call) => {
    const entry = entryOf(call, call.params.memory_id)
    entry.memory = call.body('memory').memory
    entry.updated_at = new Date().toISOString()
    return entry
  }),

  del('/bots/{bot_id}/memory/{id}', MANAGE, (call) => {
    const { entries } = memoryOf(call.state, call.bot)
    // `entryOf` has to throw for an unknown id before `splice` runs: `indexOf` would give -1, and
    // `splice(-1, 1)` removes the last entry.
    entries.splice(entries.indexOf(entryOf(call, call.params.id)), 1)
  }),

  post('/bots/{bot_id}/memory/search', MANAGE, (call) => {
    const { query, limit } = call.body('query')
    // Without a `limit`, `slice(0, undefined)` returns every hit.
    return { results: searchMemories(memoryOf(call.state, call.bot).entries, query).slice(0, limit) }
  }),

  post('/bots/{bot_id}/memory/compact', MANAGE, (call) => {
    const { ratio, decay_days } = call.body('ratio')
    // Written as a negated range so that NaN fails as well. A ratio of 1 is allowed, 0 is not.
    if (!(ratio > 0 && ratio <= 1)) throw invalidField('ratio')
    const memory = memoryOf(call.state, call.bot)
    // The result is a new list, so it must be assigned to the memory object; a destructured
    // `entries` would leave the old list in place.
    memory.entries = compactMemories(memory.entries, ratio, decay_days ? daysAgo(decay_days) : '')
  }),

  post('/bots/{bot_id}/memory/ingest', MANAGE, ({ state, bot }) => {
    const memory = memoryOf(state, bot)
    const unread = readMemoryFiles(state, bot).lines.filter((line) => !memory.ingested.has(line))
    return { ingested: takeInLines(memory, unread) }
  }),

  post('/bots/{bot_id}/memory/rebuild', MANAGE, ({ state, bot }) => {
    const memory = memoryOf(state, bot)
    const { lines } = readMemoryFiles(state, bot)
    const restored_count = takeInLines(memory, lines)
    // `storage_count` is read after the lines were taken in, so it includes what was restored.
    return { fs_count: lines.length, restored_count, storage_count: memory.entries.length }
  }),

  get('/memory/config', ({ state, team }) => configs(state).get(team.id) ?? { embedding_model_id: '' }),

  put('/memory/config', (call) => {
    const offered = usableModels(catalogToChange(call), ['embedding'])
    const { embedding_model_id = '' } = call.body()
    // An empty id passes without a look at the offered models: it clears the choice, and reads the
    // same as a team that never saved one.
    if (embedding_model_id && !offered.some(({ id }) => id === embedding_model_id)) {
      throw invalidField('embedding_model_id')
    }
    configs(call.state).set(call.team.id, { embedding_model_id })
    return { embedding_model_id }
  }),
)

export const commands = {
  /** Replaces a bot's memory with a long one: `{"bot": "mira", "count": 5000}`. */
  memories({ bot: name, count }: { bot: string; count: number }, state: State) {
    const bot = botOf(state, NORTHWIND, name)
    if (!bot) throw new Failure(404, 'bot.not_found')
    // Only the entries are replaced; the set of ingested lines stays as it was.
    memoryOf(state, bot).entries = manyMemories(count)
  },
}
