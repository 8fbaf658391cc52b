/** Refuses schedules that a real server would refuse. */
import type { ScheduleDetails, ScheduleExecution } from '@tavro/sdk'
import { isValidCron } from '@/utils/cron-pattern'
import { trimmedText } from '@/utils/records'
import { usableWorkdir } from '../chat/workdirs'
import { Failure, invalidField } from '../core/failure'
import type { State } from '../core/state'
import { settingsOf } from '../routes/bot-settings'
import { usableAgent } from '../world/agents'
import type { Bot } from '../world/bots'
import { chatOf } from '../world/chats'
import { catalogOf, usableModels } from '../world/models'

/**
 * Expects details already filled with their defaults. Blank text is refused before the pattern is
 * parsed, so an empty pattern answers `request.field_required`, not `request.field_invalid`.
 */
export function checkDetails(details: Required<ScheduleDetails>) {
  for (const field of ['name', 'command', 'pattern'] as const) {
    if (!trimmedText(details[field])) throw new Failure(400, 'request.field_required', { field })
  }
  if (!isValidCron(details.pattern)) throw invalidField('pattern')
  // Null means no limit. The negated comparison refuses NaN as well as 0, which `max_calls < 1`
  // would let through.
  if (details.max_calls !== null && !(details.max_calls >= 1)) throw invalidField('max_calls')
  if (!['important', 'every_run'].includes(details.notify_policy)) throw invalidField('notify_policy')
}

export function checkExecution(state: State, bot: Bot, execution: ScheduleExecution) {
  const { max_run_seconds = 0, model_id, acp_model_id } = execution
  // A missing limit counts as 0 and is refused, so callers must fill in the default first. Both
  // ends are allowed: 300 passes, 299 does not.
  if (!(max_run_seconds >= 300 && max_run_seconds <= 86_400)) throw invalidField('max_run_seconds')
  // A missing `run_target` counts as a new session.
  const isNew = execution.run_target !== 'existing_session'
  const runtime = (isNew ? runtimeOfNewSessions : runtimeOfTarget)(state, bot, execution)

  // Each kind of model belongs to one runtime. With any other runtime, such as `codex`, both
  // fields must be empty.
  if ((model_id && runtime !== 'model') || (acp_model_id && runtime !== 'acp_agent')) {
    throw new Failure(400, 'schedule.model_conflict')
  }
  if (model_id && !usableModels(catalogOf(state, bot.teamId), ['chat']).some(({ id }) => id === model_id)) {
    throw new Failure(400, 'schedule.model_unusable')
  }
  // A new session of the plain model runtime needs a model from the schedule or, failing that,
  // from the bot's settings.
  if (isNew && runtime === 'model' && !model_id && !settingsOf(state, bot).chat_model_id) {
    throw new Failure(400, 'schedule.model_required')
  }
}

function runtimeOfNewSessions(state: State, bot: Bot, execution: ScheduleExecution) {
  const { target_session_id, runtime_type, bot_agent_id, workdir_id } = execution
  if (workdir_id) usableWorkdir(state, bot, workdir_id)
  const agentRuntime = bot_agent_id ? usableAgent(state, bot.id, bot_agent_id).record.runtime : 'model'
  const runtime = agentRuntime === 'acp' ? 'acp_agent' : agentRuntime
  // An agent's `acp` is compared as `acp_agent`, and a missing `runtime_type` as `model`. Naming
  // an ACP agent without the matching `runtime_type` is therefore a conflict.
  if (target_session_id || runtime !== (runtime_type || 'model')) {
    throw new Failure(400, 'schedule.run_target_conflict')
  }
  return runtime
}

function runtimeOfTarget(state: State, bot: Bot, execution: ScheduleExecution) {
  const { target_session_id, runtime_type, bot_agent_id, acp_agent_id, workdir_id } = execution
  // An existing session brings its own runtime, agent and folder, so the schedule may not name
  // them too.
  if (!target_session_id || runtime_type || bot_agent_id || acp_agent_id || workdir_id) {
    throw new Failure(400, 'schedule.run_target_conflict')
  }
  const { record } = chatOf(state, bot, target_session_id)
  if (record.session_mode === 'discuss') throw new Failure(400, 'schedule.session_mode_unsupported')
  return record.runtime_type
}
