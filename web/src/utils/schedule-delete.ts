import type { ScheduleRecord } from '@tavro/sdk'

/** Sessions that runs created are listed only under their schedule, so the warning says where they go. */
export const scheduleDeleteConfirmKey = (schedule: ScheduleRecord | undefined) =>
  schedule?.run_target === 'existing_session'
    ? 'bots.schedule.deleteConfirm'
    : 'bots.schedule.deleteConfirmRunSessions'
