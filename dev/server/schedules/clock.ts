/** Starts the runs of schedules when they are due. What was due while the server was off is not made up for. */
import { randomUUID } from 'node:crypto'
import type { ScheduleRun } from '@tavro/sdk'
import { nextRuns } from '@/utils/cron-pattern'
import { publishActivity } from '../chat/activity'
import { admitAgentSession } from '../chat/agents/sessions'
import { activeRun, RunFailed } from '../chat/run'
import { newInput, startRun } from '../chat/start'
import { Failure } from '../core/failure'
import type { State } from '../core/state'
import { settingsOf } from '../routes/bot-settings'
import { type Bot, bots } from '../world/bots'
import { type Chat, chatOf, chats } from '../world/chats'
import { newSession, preferModel } from '../world/session'
import { checkExecution } from './checks'
import { DEFAULT_EXECUTION } from './defaults'
import { announceChange, schedules, type StoredSchedule } from './store'

export const MINUTE_MS = 60_000

/** Starts due schedules at the start of every minute. Answers a function that stops this. */
export function startScheduleClock(state: State) {
  // End of the last window looked at. Windows adjoin, so a tick that comes late still covers the
  // time since the one before.
  let last = new Date()
  let timer = waitForNextMinute()

  function waitForNextMinute(): NodeJS.Timeout {
    // Measured from the clock each time, so delays do not add up: at 12:00:10 the wait is 50
    // seconds.
    return setTimeout(tick, MINUTE_MS - (Date.now() % MINUTE_MS))
  }

  function tick() {
    const now = new Date()
    runDueSchedules(state, last, now)
    last = now
    timer = waitForNextMinute()
  }

  // Reads `timer` when called, and so clears the latest timeout, not the first.
  return () => clearTimeout(timer)
}

/** Runs each schedule that fires after `from` and up to `to`, once. Answers their names. */
export function runDueSchedules(state: State, from: Date, to: Date): string[] {
  const started: string[] = []
  for (const schedule of schedules(state).values()) {
    const { enabled, max_calls, pattern, name } = schedule.details
    const bot = bots(state).get(schedule.botId)
    // Failed starts count towards the limit too, as they are logged among the runs. Null becomes
    // Infinity, which no count reaches.
    if (!bot?.active || !enabled || schedule.runs.length >= (max_calls ?? Infinity)) continue
    // Asks for just the first firing after `from`. A pattern that fires several times within the
    // window still starts one run.
    const [due] = nextRuns(pattern, settingsOf(state, bot).effective_timezone, 1, from)
    if (!due || due > to) continue
    runSchedule(state, bot, schedule)
    started.push(name)
  }
  return started
}

function runSchedule(state: State, bot: Bot, schedule: StoredSchedule) {
  const { details, execution } = schedule
  const started_at = new Date().toISOString()
  const log: ScheduleRun = { log_id: randomUUID(), session_id: '', status: 'running', started_at }
  // Logged before anything can fail, so that a refused start shows up in the list. New runs go to
  // the front, which keeps the newest first.
  schedule.runs.unshift(log)
  // The last permitted run switches the schedule off as it starts: with a limit of 2, the second
  // one does. Without a limit, null never equals a length.
  if (schedule.runs.length === details.max_calls) details.enabled = false

  function finish(status: 'ok' | 'error') {
    Object.assign(log, { status, completed_at: new Date().toISOString() })
    announceChange(state, schedule)
  }

  try {
    const chat = chatFor(state, bot, schedule)
    // Set before the run starts. If `chatFor` fails instead, the log keeps its empty session id.
    log.session_id = chat.record.id
    const run = startRun(state, chat, {
      invocationId: log.log_id,
      prompt: newInput(chat, details.command),
      scheduled: {
        scheduleId: execution.target_session_id ? undefined : schedule.id,
        completion: completionOf(schedule),
        // A run that was aborted is logged as `ok`; other ends except `completed` are logged as
        // `error`.
        onEnd: (status) => finish(status === 'completed' || status === 'aborted' ? 'ok' : 'error'),
      },
    })
    // The limit is kept in seconds and the timer takes milliseconds: the default 3600 becomes
    // 3,600,000.
    const limitMs = (execution.max_run_seconds ?? DEFAULT_EXECUTION.max_run_seconds) * 1000
    state.after(limitMs, () => run.end('errored', new RunFailed('schedule.execution_timeout')))
    announceChange(state, schedule)
  } catch (error) {
    // A Failure is an expected refusal and closes the log as an error. Anything else is rethrown,
    // and leaves the log open.
    if (!(error instanceof Failure)) throw error
    state.log(`The schedule "${details.name}" could not start: ${error.code}`)
    finish('error')
  }
}

/** A real bot judges whether a run is worth reporting. Here, the words "tell me" in the command decide. */
function completionOf({ details }: StoredSchedule) {
  if (details.notify_policy === 'every_run') return 'reply'
  return /tell me/i.test(details.command) ? 'update' : 'quiet'
}

function chatFor(state: State, bot: Bot, schedule: StoredSchedule): Chat {
  const { execution } = schedule
  // The schedule's model, agent, folder or session may have gone since it was saved.
  checkExecution(state, bot, execution)
  if (execution.target_session_id) {
    // A session that is still busy is not queued for: the Failure ends up in the log, and this
    // firing is spent.
    if (activeRun(state, execution.target_session_id)) throw new Failure(409, 'session_runtime.session_busy')
    return chatOf(state, bot, execution.target_session_id)
  }

  const { runtime_type = 'model', bot_agent_id, workdir_id, acp_agent_id, acp_model_id } = execution
  const record = newSession(bot.id, schedule.userId, {
    title: schedule.details.name,
    type: 'schedule',
    session_mode: 'schedule',
    runtime_type,
    bot_agent_id,
    workdir_id,
    metadata: { schedule_id: schedule.id },
    runtime_metadata: acp_agent_id ? { acp_agent_id, acp_model_id } : {},
  })
  // Sessions of the plain `model` runtime skip this admission; those of agents need it before the
  // chat is stored.
  if (runtime_type !== 'model') admitAgentSession(state, record)
  preferModel(record, {
    preferred_chat_model_id: execution.model_id,
    preferred_reasoning_effort: execution.reasoning_effort,
  })
  const chat = { record, turns: [] }
  // Stored before it is announced, so that whoever reacts to the activity can already find the
  // chat.
  chats(state).set(record.id, chat)
  publishActivity(state, bot.id, { type: 'session_created', session_id: record.id })
  return chat
}
