/** A schedule while it is edited, and the conversions from and to the server's records. */
import type {
  ScheduleChange,
  ScheduleCreation,
  ScheduleDetails,
  ScheduleExecution,
  ScheduleRecord,
} from '@tavro/sdk'
import { isAgentRuntimeType } from '@/store/chat-list.utils'
import {
  defaultScheduleFormState,
  fromCron,
  isValidCron,
  type ScheduleFormState,
  type ScheduleMode,
  toCron,
} from '@/utils/cron-pattern'
import { isSameJson } from '@/utils/records'

export type RunTarget = 'new_session' | 'existing_session'

/** Where each run happens, and with which model or agent. An empty text stands for the default. */
export interface ScheduleExecutionForm {
  runTarget: RunTarget
  targetSessionId: string
  /** Empty for the platform's own model. */
  runtimeType: string
  botAgentId: string
  acpAgentId: string
  modelId: string
  acpModelId: string
  reasoningEffort: string
  workdirId: string
}

export interface ScheduleDraft {
  name: string
  description: string
  command: string
  enabled: boolean
  /** Null for no limit. */
  maxCalls: number | null
  /** Undefined while the field is empty. */
  maxRunMinutes: number | undefined
  policy: 'important' | 'every_run'
  contactViaChannels: boolean
  pattern: ScheduleFormState
  execution: ScheduleExecutionForm
}

export const RUN_MINUTES = { min: 5, max: 1440, usual: 60 }

export const executionFormOf = (record: ScheduleExecution): ScheduleExecutionForm => ({
  runTarget: record.run_target === 'existing_session' ? 'existing_session' : 'new_session',
  targetSessionId: record.target_session_id ?? '',
  runtimeType: record.runtime_type && isAgentRuntimeType(record.runtime_type) ? record.runtime_type : '',
  botAgentId: record.bot_agent_id ?? '',
  acpAgentId: record.acp_agent_id ?? '',
  modelId: record.model_id ?? '',
  acpModelId: record.acp_model_id ?? '',
  reasoningEffort: record.reasoning_effort ?? '',
  workdirId: record.workdir_id ?? '',
})

const limitOf = (calls: number) => (Number.isFinite(calls) && calls > 0 ? calls : null)

/** Reads the digits of what was typed. */
export const parseRunLimit = (text: string) => limitOf(Number(text.replace(/\D/g, '')))

/** Without a record, the draft of a new schedule. */
export function draftOf(stored?: ScheduleRecord): ScheduleDraft {
  const record = stored ?? {}
  return {
    name: record.name ?? '',
    description: record.description ?? '',
    command: record.command ?? '',
    enabled: record.enabled ?? true,
    maxCalls: limitOf(record.max_calls ?? 0),
    maxRunMinutes: record.max_run_seconds ? record.max_run_seconds / 60 : RUN_MINUTES.usual,
    policy: record.notify_policy === 'every_run' ? 'every_run' : 'important',
    contactViaChannels: record.contact_via_channels ?? true,
    pattern: stored ? fromCron(stored.pattern ?? '') : defaultScheduleFormState(),
    execution: executionFormOf(record),
  }
}

/** The fields in which a draft differs from an earlier one. */
export function changedFields(draft: ScheduleDraft, former: ScheduleDraft): Partial<ScheduleDraft> {
  const before: Record<string, unknown> = { ...former }
  return Object.fromEntries(Object.entries(draft).filter(([key, value]) => !isSameJson(value, before[key])))
}

/** What changed on the server between two readings, without the fields that were edited in the form meanwhile. */
export function changesToFollow(
  draft: ScheduleDraft,
  former: ScheduleDraft,
  stored: ScheduleRecord,
): Partial<ScheduleDraft> {
  const typed = changedFields(draft, former)
  const changes = Object.entries(changedFields(draftOf(stored), former))
  return Object.fromEntries(changes.filter(([key]) => !(key in typed)))
}

export const isValidDuration = (minutes = 0) =>
  Number.isInteger(minutes) && minutes >= RUN_MINUTES.min && minutes <= RUN_MINUTES.max

export const isComplete = ({ name, command, pattern, execution, maxRunMinutes }: ScheduleDraft) =>
  name.trim() !== '' &&
  command.trim() !== '' &&
  isValidCron(toCron(pattern)) &&
  (execution.runTarget === 'new_session' || execution.targetSessionId !== '') &&
  isValidDuration(maxRunMinutes)

export function withMode(state: ScheduleFormState, mode: ScheduleMode): ScheduleFormState {
  if (mode === 'advanced' && !state.advancedPattern.trim()) {
    return { ...state, mode, advancedPattern: toCron(state) }
  }
  const hasOneHour = mode === 'hourly' || mode === 'weekly' || mode === 'monthly'
  return { ...state, mode, hours: hasOneHour ? [state.hours[0] ?? 9] : state.hours }
}

/** The last chosen day stays chosen. */
export function toggleWeekday(weekdays: number[], day: number): number[] {
  if (!weekdays.includes(day)) return [...weekdays, day].sort((a, b) => a - b)
  return weekdays.length > 1 ? weekdays.filter((chosen) => chosen !== day) : weekdays
}

const detailsOf = (draft: ScheduleDraft): ScheduleDetails => ({
  name: draft.name.trim(),
  description: draft.description.trim(),
  command: draft.command.trim(),
  pattern: toCron(draft.pattern),
  enabled: draft.enabled,
  max_calls: draft.maxCalls,
  notify_policy: draft.policy,
  contact_via_channels: draft.contactViaChannels,
})

/** The server accepts no empty settings: what is undefined here is left out of the JSON. */
const executionOf = ({
  execution: form,
  maxRunMinutes = RUN_MINUTES.usual,
}: ScheduleDraft): ScheduleExecution => ({
  max_run_seconds: maxRunMinutes * 60,
  run_target: form.runTarget,
  target_session_id: form.targetSessionId || undefined,
  model_id: form.modelId || undefined,
  acp_model_id: form.acpModelId || undefined,
  reasoning_effort: form.reasoningEffort || undefined,
  ...(form.runTarget === 'new_session' && {
    runtime_type: form.runtimeType || undefined,
    bot_agent_id: form.botAgentId || undefined,
    acp_agent_id: form.acpAgentId || undefined,
    workdir_id: form.workdirId || undefined,
  }),
})

export const creationOf = (draft: ScheduleDraft): ScheduleCreation => ({
  ...detailsOf(draft),
  ...executionOf(draft),
})

export const changeOf = (draft: ScheduleDraft): ScheduleChange => ({
  ...detailsOf(draft),
  execution: executionOf(draft),
})
