const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
const UNITS = [
  { unit: 'minute', ms: MINUTE_MS, below: HOUR_MS },
  { unit: 'hour', ms: HOUR_MS, below: DAY_MS },
  { unit: 'day', ms: DAY_MS, below: 7 * DAY_MS },
]

/** How long ago, as short as the language has it: "15m", "3d", and the date from a week on. */
export function attentionAge(
  at: string,
  { now, locale, justNow }: { now: number; locale: string; justNow: string },
) {
  const time = Date.parse(at)
  if (Number.isNaN(time)) return ''
  const elapsed = now - time
  if (elapsed < MINUTE_MS) return justNow
  const step = UNITS.find(({ below }) => elapsed < below)
  if (!step) return new Date(time).toLocaleDateString(locale, { month: 'numeric', day: 'numeric' })
  return Math.floor(elapsed / step.ms).toLocaleString(locale, {
    style: 'unit',
    unit: step.unit,
    // The narrow Japanese units are Latin letters: 5m reads as metres.
    unitDisplay: locale.startsWith('ja') ? 'short' : 'narrow',
  })
}
