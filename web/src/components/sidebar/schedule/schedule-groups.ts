/** Schedules by the day of their next run. The pattern is read in the bot's zone; day and time are the viewer's. */
import type { ScheduleRecord } from '@tavro/sdk'
import { describeCron, nextRuns } from '@/utils/cron-pattern'
import { firstText, trimmedText } from '@/utils/records'

export interface ScheduleCard {
  item: ScheduleRecord
  description: string
  timeLabel: string
}

export interface ScheduleGroup {
  key: string
  label: string
  cards: ScheduleCard[]
}

interface Viewer {
  now: Date
  locale: string
  t: (key: string, values?: Record<string, unknown>) => string
}

const WEEK_MS = 7 * 86_400_000

/** The conversation that every run continues; empty when each run has its own. */
export const pinnedSessionId = ({ run_target, target_session_id }: ScheduleRecord) =>
  run_target === 'existing_session' ? trimmedText(target_session_id) : ''

const cardOf = (item: ScheduleRecord, { locale, t }: Viewer, timeLabel = ''): ScheduleCard => ({
  item,
  description: firstText(item.description, describeCron(item.pattern ?? '', locale, t), item.pattern),
  timeLabel,
})

function groupLabel(date: Date, { now, locale, t }: Viewer): string {
  const tomorrow = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1)
  if (date.toDateString() === now.toDateString()) return t('bots.schedule.today')
  if (date.toDateString() === tomorrow.toDateString()) return t('bots.schedule.tomorrow')
  const isSoon = date.getTime() - now.getTime() < WEEK_MS
  if (!isSoon) return date.toLocaleDateString(locale, { month: 'short', day: 'numeric' })
  // The short Japanese name of Monday, alone, reads as "month".
  return date.toLocaleDateString(locale, { weekday: locale.startsWith('ja') ? 'long' : 'short' })
}

export function groupSchedules(
  schedules: readonly ScheduleRecord[],
  timezone: string | undefined,
  viewer: Viewer,
): ScheduleGroup[] {
  const { now, locale, t } = viewer
  if (!timezone) {
    const cards = schedules.map((item) => cardOf(item, viewer))
    return cards.length > 0 ? [{ key: 'schedule', label: t('bots.schedule.title'), cards }] : []
  }

  const clock = new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
  const upcoming = schedules
    .flatMap((item) => nextRuns(item.pattern ?? '', timezone, 1, now).map((run) => ({ item, run })))
    .sort((a, b) => a.run.getTime() - b.run.getTime())
  const groups = new Map<string, ScheduleGroup>()
  for (const { item, run } of upcoming) {
    const key = run.toDateString()
    const group = groups.get(key) ?? { key, label: groupLabel(run, viewer), cards: [] }
    group.cards.push(cardOf(item, viewer, clock.format(run)))
    groups.set(key, group)
  }
  return [...groups.values()]
}
