/** Words the usage limits of an agent's subscription account. */
import type { AgentQuota, AgentQuotaWindow } from '@tavro/sdk'
import { formatCalendarTime, formatRelativeTime } from './date-time'
import type { Translate } from './translate'

export const WEEK_MINUTES = 10_080
export const DAY_MINUTES = 1440

const WINDOW = 'bots.agent.usage.window'

/**
 * The order of the checks matters. Zero divides evenly by a day and would read as 0 days, and
 * 10,080 is also seven whole days, so both are caught first. 20,160 then gives 14 days, 300 gives
 * 5 hours and 90 stays in minutes.
 */
export function windowLengthLabel(minutes: number | undefined, t: Translate): string {
  if (!minutes || minutes < 0) return t(`${WINDOW}.unknown`, {})
  if (minutes === WEEK_MINUTES) return t(`${WINDOW}.weekly`, {})
  if (minutes % DAY_MINUTES === 0) return t(`${WINDOW}.days`, { count: minutes / DAY_MINUTES })
  if (minutes % 60 === 0) return t(`${WINDOW}.hours`, { count: minutes / 60 })
  return t(`${WINDOW}.minutes`, { count: minutes })
}

export function agentQuotaWindowLabel({ window_minutes, model }: AgentQuotaWindow, t: Translate): string {
  const window = windowLengthLabel(window_minutes, t)
  return model ? t(`${WINDOW}.model`, { window, model }) : window
}

export function agentQuotaResetTime(resetsAt: string | Date, locale: string): string {
  // A reset already past gives a negative difference, so it is worded relatively too.
  const isNear = new Date(resetsAt).getTime() - Date.now() < DAY_MINUTES * 60_000
  return isNear ? formatRelativeTime(resetsAt, { locale }) : formatCalendarTime(resetsAt, { locale })
}

/**
 * A missing or unreadable time counts as 0, so it loses to any window with a later reset.
 */
export const resetMillis = ({ resets_at }: AgentQuotaWindow) => Date.parse(resets_at ?? '') || 0

/** The window to name once a limit is reached: the one that blocks the longest. */
export function agentQuotaNotice(usage: AgentQuota | null | undefined): AgentQuotaWindow | null {
  if (!usage?.limit_reached || !usage.windows?.length) return null
  const usedUp = usage.windows.filter(({ used_percent }) => used_percent >= 100)
  // When the limit is reached but no window shows 100 percent, all of them compete.
  const candidates = usedUp.length > 0 ? usedUp : usage.windows
  // On equal resets the earlier entry stays.
  return candidates.reduce((latest, window) => (resetMillis(window) > resetMillis(latest) ? window : latest))
}
