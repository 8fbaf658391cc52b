/*
 * Keeps the schedules and their run logs in one map by id, seeded at first. Routes and the clock
 * share these objects and change them in place, then announce the change to the bot's activity.
 * Lookups go through the bot, so that one bot's schedule is not found under another.
 */
import type { ScheduleDetails, ScheduleExecution, ScheduleRun } from '@tavro/sdk'
import { publishActivity } from '../chat/activity'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import type { Bot } from '../world/bots'
import { seedSchedules } from './seed'

export interface StoredSchedule {
  id: string
  botId: string
  /** Owns the sessions of its runs, and is notified of them. */
  userId: string
  details: Required<ScheduleDetails>
  execution: ScheduleExecution
  /** Newest first. */
  runs: ScheduleRun[]
}

export const schedules = slice<Map<string, StoredSchedule>>(
  'schedules',
  (state) => new Map(seedSchedules(state).map((schedule) => [schedule.id, schedule])),
  {
    // A run that the last process left open will never end.
    onRestore(restored) {
      for (const run of [...restored.values()].flatMap(({ runs }) => runs)) {
        // The real end is unknown, so the start stands in for it. Runs with an end stay untouched.
        if (!run.completed_at) Object.assign(run, { status: 'error', completed_at: run.started_at })
      }
    },
  },
)

export const schedulesOf = (state: State, bot: Bot) =>
  [...schedules(state).values()].filter(({ botId }) => botId === bot.id)

export function scheduleOf(state: State, bot: Bot, id: string): StoredSchedule {
  const schedule = schedules(state).get(id)
  // An unknown id and another bot's schedule get the same answer.
  if (schedule?.botId !== bot.id) throw new Failure(404, 'schedule.not_found')
  return schedule
}

export const scheduleRecord = ({ id, details, execution }: StoredSchedule) => ({
  id,
  ...details,
  ...execution,
})

export function announceChange(state: State, { botId }: StoredSchedule) {
  publishActivity(state, botId, { type: 'schedule_changed' })
}
