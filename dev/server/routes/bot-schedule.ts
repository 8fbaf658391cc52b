/*
 * Serves a bot's schedules and the sessions that their runs led to. Creating and changing both
 * send the body through `splitBody`, which completes and checks the details, while the run
 * settings are checked on their own. A schedule is stored or altered only after both checks, and
 * each change is then announced. The command runs due schedules for a chosen minute without
 * waiting for the clock.
 */
import { randomUUID } from 'node:crypto'
import type { ScheduleDetails } from '@tavro/sdk'
import { limitOf } from '../core/paging'
import { dataPlane, del, get, post, put } from '../core/route'
import type { State } from '../core/state'
import { checkDetails, checkExecution } from '../schedules/checks'
import { MINUTE_MS, runDueSchedules } from '../schedules/clock'
import { DEFAULT_DETAILS, DEFAULT_EXECUTION } from '../schedules/defaults'
import { announceChange, scheduleOf, scheduleRecord, schedules, schedulesOf } from '../schedules/store'
import { chats } from '../world/chats'

const PAGE_SIZE = 50
const MANAGE = { needs: 'manage' } as const

/** Splits a body into its details, completed by the former ones, and the rest. */
function splitBody<Body extends ScheduleDetails>(body: Body, former: Required<ScheduleDetails>) {
  // A default applies only to a field that is undefined, so `enabled: false` or an empty
  // description overrides the former value. What is no detail ends up in `rest`.
  const {
    name = former.name,
    description = former.description,
    command = former.command,
    pattern = former.pattern,
    enabled = former.enabled,
    max_calls = former.max_calls,
    notify_policy = former.notify_policy,
    contact_via_channels = former.contact_via_channels,
    ...rest
  } = body
  const details = {
    name,
    description,
    command,
    pattern,
    enabled,
    max_calls,
    notify_policy,
    contact_via_channels,
  }
  checkDetails(details)
  return { details, rest }
}

export default dataPlane(
  get('/bots/{bot_id}/schedule', ({ state, bot }) => ({
    items: schedulesOf(state, bot).map(scheduleRecord),
  })),

  post('/bots/{bot_id}/schedule', MANAGE, (call) => {
    const { state, bot, user } = call
    const { details, rest } = splitBody(call.body(), DEFAULT_DETAILS)
    // On creation the run settings stand beside the details in the body, so `rest` is laid over
    // the defaults; a change nests them under `execution`.
    const execution = { ...DEFAULT_EXECUTION, ...rest }
    checkExecution(state, bot, execution)
    const schedule = { id: randomUUID(), botId: bot.id, userId: user.id, details, execution, runs: [] }
    schedules(state).set(schedule.id, schedule)
    announceChange(state, schedule)
    return scheduleRecord(schedule)
  }),

  get('/bots/{bot_id}/schedule/{id}', ({ state, bot, params }) =>
    scheduleRecord(scheduleOf(state, bot, params.id)),
  ),

  /** A detail that is left out stays. `execution` replaces all run settings. */
  put('/bots/{bot_id}/schedule/{id}', MANAGE, (call) => {
    const { state, bot, params } = call
    const schedule = scheduleOf(state, bot, params.id)
    const { details, rest } = splitBody(call.body(), schedule.details)
    // The schedule is touched only after `checkExecution` has passed, so a refused change leaves
    // both its details and its execution as they were.
    if (rest.execution) {
      // Starts from the defaults, not from the schedule's present settings: a run setting left out
      // here goes back to its default.
      const execution = { ...DEFAULT_EXECUTION, ...rest.execution }
      checkExecution(state, bot, execution)
      schedule.execution = execution
    }
    schedule.details = details
    announceChange(state, schedule)
    return scheduleRecord(schedule)
  }),

  del('/bots/{bot_id}/schedule/{id}', MANAGE, ({ state, bot, params }) => {
    const schedule = scheduleOf(state, bot, params.id)
    schedules(state).delete(schedule.id)
    announceChange(state, schedule)
  }),

  get('/bots/{bot_id}/schedule/{id}/sessions', { needs: 'chat' }, ({ state, bot, params, query }) => {
    const { runs } = scheduleOf(state, bot, params.id)
    const limit = limitOf(query, PAGE_SIZE)
    // The cursor is the `log_id` of the last run already shown. If it is missing or unknown,
    // `findIndex` gives -1 and the page starts at run 0. Runs whose chat is gone are filtered out
    // after the cut, so a cursor still works when the chat of its own run has been deleted since.
    const older = runs
      .slice(runs.findIndex(({ log_id }) => log_id === query.get('cursor')) + 1)
      .filter(({ session_id }) => !session_id || chats(state).has(session_id))
    const items = older
      .slice(0, limit)
      .map((run) => ({ ...run, title: chats(state).get(run.session_id ?? '')?.record.title ?? '' }))
    // With a limit of 50, 51 remaining runs give the 50th run's id as the cursor; exactly 50 give
    // an empty one, which ends the paging.
    return { items, next_cursor: older.length > limit ? items.at(-1)?.log_id : '' }
  }),
)

export const commands = {
  /** Runs what is due in the minute that ends at a time: `{"at": "2031-03-30T07:00:00Z"}`. */
  'schedule-time'({ at }: { at: string }, state: State) {
    return { started: runDueSchedules(state, new Date(Date.parse(at) - MINUTE_MS), new Date(at)) }
  },
}
