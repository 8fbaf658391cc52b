/*
 * Builds the schedules that a fresh state begins with, one of them with a history of past runs.
 * Defaults fill in what a schedule leaves out. Each past run becomes a log entry, and those with a
 * reply also get a finished chat. Seeding therefore writes to the chats as well as answering the
 * schedules, which the store then keys by id.
 */
import type { ScheduleDetails, ScheduleRun } from '@tavro/sdk'
import { nextRuns } from '@/utils/cron-pattern'
import type { State } from '../core/state'
import { stableId } from '../seed/sections'
import { people } from '../world/accounts'
import { botIds } from '../world/bots'
import { chats } from '../world/chats'
import { newSession, type Turn } from '../world/session'
import { daysAgo } from '../world/teams'
import { DEFAULT_DETAILS, DEFAULT_EXECUTION } from './defaults'

/** Newest first; the empty one is a run that never got started. */
const BRIEFINGS = [
  'Four arrivals today. The Hansa is due at 14:20 and needs berth 2, which is free from noon.',
  'Three arrivals, no conflicts. Wind from the west, 5 to 6 in the afternoon.',
  '',
  'Two arrivals want berth 4 at 16:00. I suggest berth 1 for the smaller one.',
  'One arrival. The pilot boat is in for repairs until Thursday.',
  'Five arrivals, the busiest day this month. All berths are taken from 11:00.',
]

/**
 * The id comes from the name alone, without the bot. Seeded names must differ across bots, or one
 * schedule would replace the other in the store's map. The defaults are copied, so that editing
 * one schedule leaves the others as they are.
 */
function schedule(botId: string, details: ScheduleDetails) {
  const runs: ScheduleRun[] = []
  return {
    id: stableId(`schedule ${details.name}`),
    botId,
    userId: people.elena,
    details: { ...DEFAULT_DETAILS, ...details },
    execution: { ...DEFAULT_EXECUTION },
    runs,
  }
}

function pastRun(state: State, owner: ReturnType<typeof schedule>, reply: string, days: number): ScheduleRun {
  const id = stableId(`${owner.id} run ${days}`)
  // Takes the first firing after a point `days` days back, so a briefing is dated 07:30 in Berlin
  // and not at the moment of seeding.
  const [due] = nextRuns(owner.details.pattern, 'Europe/Berlin', 1, new Date(daysAgo(days)))
  const timestamp = due!.toISOString()
  const run = { log_id: id, started_at: timestamp, completed_at: timestamp }
  // An empty reply, as in the third briefing, leaves a failed log entry and no chat, just as a
  // refused start does.
  if (!reply) return { ...run, session_id: '', status: 'error' }

  // Prompt and reply share the turn's id and position, and differ in their own ids.
  const turn = { turn_id: id, turn_position: 1, timestamp }
  const turns: Turn[] = [
    { ...turn, id: stableId(`${id} prompt`), role: 'user', text: owner.details.command, attachments: [] },
    {
      ...turn,
      id: stableId(`${id} reply`),
      role: 'assistant',
      messages: [{ id: 0, type: 'text', content: reply }],
    },
  ]
  // The run's id also serves as the session's id, which lets the log entry lead to its chat.
  const record = newSession(owner.botId, owner.userId, {
    id,
    title: owner.details.name,
    type: 'schedule',
    session_mode: 'schedule',
    created_at: timestamp,
    updated_at: timestamp,
    metadata: { schedule_id: owner.id },
  })
  chats(state).set(id, { record, turns })
  return { ...run, session_id: id, status: 'ok' }
}

export function seedSchedules(state: State) {
  const briefing = schedule(botIds.mira, {
    name: 'Morning briefing',
    command: "List today's arrivals in Wismar, and any conflict over a berth.",
    pattern: '30 7 * * *',
    notify_policy: 'every_run',
  })
  // Filled in afterwards, because a past run reads the id, command and pattern of its finished
  // schedule. The first text lies one day back and the sixth six days, which keeps the list newest
  // first.
  briefing.runs = BRIEFINGS.map((reply, index) => pastRun(state, briefing, reply, index + 1))
  return [
    briefing,
    schedule(botIds.mira, {
      name: 'Competitor prices',
      command: 'Compare the berth fees of our three competitors with last week, and tell me what changed.',
      pattern: '0 9 * * 1',
    }),
    schedule(botIds.mira, {
      name: 'Open invoices',
      description: 'Reminders before the month is closed',
      command: 'Draft a reminder for each invoice that is overdue.',
      pattern: '0 10 1 * *',
      enabled: false,
    }),
    schedule(botIds.atlas, {
      name: 'Nightly tests',
      command: 'Run the tests of the harbour planner.',
      pattern: '15 3 * * 1-5',
    }),
  ]
}
