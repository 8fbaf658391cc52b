import type { ScheduleRecord } from '@tavro/sdk'

/**
 * Chooses the warning before a schedule is deleted. Sessions that its runs created are listed only under it, so the
 * warning about them says where to find them afterwards.
 */
export const scheduleDeleteConfirmKey = (schedule: ScheduleRecord | undefined) =>
  schedule?.run_target === 'existing_session'
    ? 'bots.schedule.deleteConfirm'
    : 'bots.schedule.deleteConfirmRunSessions'
