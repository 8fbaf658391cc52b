import type { SearchableSelectOption } from '@/components/searchable-select-popover/select-rows'

const WARM_UP_BATCH = 40
const HOUR_MS = 3_600_000

const offsets = new Map<string, string>()

/** "GMT+5:30": the zone's offset at this moment, or nothing for a zone that the platform doesn't know. */
function offsetLabel(zone: string): string {
  const known = offsets.get(zone)
  if (known !== undefined) return known
  const label = readOffset(zone)
  offsets.set(zone, label)
  return label
}

function readOffset(zone: string): string {
  try {
    const format = new Intl.DateTimeFormat('en-US', { timeZone: zone, timeZoneName: 'shortOffset' })
    const name = format.formatToParts().find(({ type }) => type === 'timeZoneName')?.value ?? ''
    return name === 'GMT+0' ? 'GMT' : name
  } catch {
    return ''
  }
}

/** Cities that the platform still lists under a former name. */
const PRESENT_NAMES: Record<string, string> = {
  'America/Godthab': 'Nuuk',
  'Asia/Calcutta': 'Kolkata',
  'Asia/Katmandu': 'Kathmandu',
  'Asia/Rangoon': 'Yangon',
  'Asia/Saigon': 'Ho Chi Minh',
  'Europe/Kiev': 'Kyiv',
}

const optionOf = (zone: string): SearchableSelectOption => ({
  value: zone,
  label: zone,
  keywords: [zone.replaceAll('_', ' '), PRESENT_NAMES[zone] ?? ''],
  get description() {
    return offsetLabel(zone)
  },
})

// The platform's list leaves out UTC.
const zones = [...new Set(['UTC', ...(Intl.supportedValuesOf?.('timeZone') ?? [])])]
const options = zones.map(optionOf)

/** Every zone, and this one too if it is a zone under a name that the platform knows but doesn't list. */
export function timezoneOptions(zone: string): SearchableSelectOption[] {
  return !zone || zones.includes(zone) || !offsetLabel(zone) ? options : [optionOf(zone), ...options]
}

let hourOfOffsets = 0

/** Reads the offsets ahead of the first search, a few at a time. A page may stay open while clocks change. */
export function warmUp(from = 0) {
  const hour = Math.floor(Date.now() / HOUR_MS)
  if (hour !== hourOfOffsets) offsets.clear()
  hourOfOffsets = hour
  if (from >= zones.length) return
  const next = () => {
    zones.slice(from, from + WARM_UP_BATCH).forEach(offsetLabel)
    warmUp(from + WARM_UP_BATCH)
  }
  if (typeof requestIdleCallback === 'function') requestIdleCallback(next)
  else setTimeout(next, 1)
}
