import { keptByWindow } from '@/utils/kept-by-window'
import type { ScheduleDraft } from './schedule-draft'

/** What was changed in a tab's form and not saved. It is there again after a look at another bot or a reload. */
export const halfWrittenSchedule = (botId: string, tabId: string) =>
  keptByWindow<Partial<ScheduleDraft>>(`half-written-schedule:${botId}:${tabId}`)
