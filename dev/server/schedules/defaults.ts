/*
 * Holds the values that schedules start from; the empty name, command and pattern do not pass
 * `checkDetails`.
 */
import type { ScheduleDetails } from '@tavro/sdk'

export const DEFAULT_DETAILS: Required<ScheduleDetails> = {
  name: '',
  description: '',
  command: '',
  pattern: '',
  enabled: true,
  max_calls: null,
  notify_policy: 'important',
  contact_via_channels: true,
}

export const DEFAULT_EXECUTION = { max_run_seconds: 3600, run_target: 'new_session' }
