/** Finds the numbers in tab ids. */
import type { WorkbenchState } from '@/workbench'
import { asRecord, isAmount } from '@/utils/records'

export type NumberedTabKind = 'chat' | 'terminal' | 'browser' | 'schedule'
export type TabCounters = Record<(typeof COUNTER_KEY)[NumberedTabKind], number>

export const NUMBERED_TAB_KINDS = ['chat', 'terminal', 'browser', 'schedule'] as const
export const COUNTER_KEY = {
  chat: 'chatCounter',
  terminal: 'terminalCounter',
  browser: 'browserCounter',
  schedule: 'scheduleCounter',
} as const

export const numberedTabId = (kind: NumberedTabKind, number: number) =>
  kind === 'schedule' ? `schedule:new:${number}` : `${kind}:${number}`

/** A whole number that is not negative, whatever was stored. */
export const safeCounter = (value: unknown) => (isAmount(value) ? Math.trunc(value) : 0)

const tabsOf = (layout: unknown) => asRecord(asRecord(layout).tabs)

/** The highest number of each kind in a layout, also in an unchecked one from the storage. */
export function maxCountersInState(layout: unknown) {
  const max: Record<NumberedTabKind, number> = { chat: 0, terminal: 0, browser: 0, schedule: 0 }
  const has = { terminal: false, browser: false }
  const raise = (kind: NumberedTabKind, number: unknown) => {
    max[kind] = Math.max(max[kind], safeCounter(number))
  }
  const numberIn = (id: string, pattern: RegExp) => Number(pattern.exec(id)?.[1] ?? 0)
  for (const [id, tab] of Object.entries(tabsOf(layout))) {
    const target = asRecord(asRecord(tab).target)
    if (target.kind === 'terminal' || target.kind === 'browser') {
      has[target.kind] = true
      raise(target.kind, target.instance)
    }
    if (target.kind === 'chat') raise('chat', numberIn(id, /^chat:(\d+)$/))
    if (target.kind === 'schedule') {
      raise('schedule', numberIn(id, /^schedule:new:(\d+)$/))
    }
  }
  return { max, has }
}

interface NumberRequest {
  /** The last number that was given out. */
  counter: number
  layout: WorkbenchState
  /** The bot's layout in the storage, unchecked. It may hold tabs that aren't shown. */
  stored: unknown
  /** The stored layout is set aside and comes back later: its tabs count as open, and counters never go down. */
  isStoredLayoutWaiting: boolean
}

/** Returns the number for the next tab of a kind, and the new counter. */
export function nextTabNumber(
  kind: NumberedTabKind,
  { counter, layout, stored, isStoredLayoutWaiting }: NumberRequest,
): { number: number; counter: number } {
  const shown = maxCountersInState(layout)
  const kept = maxCountersInState(stored)
  let number = Math.max(counter, shown.max[kind], kept.max[kind]) + 1
  const isTaken = (id: string) => Object.hasOwn(layout.tabs, id) || Object.hasOwn(tabsOf(stored), id)
  while (isTaken(numberedTabId(kind, number))) number++

  // The numbers of terminals and browsers are visible, so they start anew once none is open.
  if ((kind === 'terminal' || kind === 'browser') && !shown.has[kind]) {
    if (!(isStoredLayoutWaiting && kept.has[kind])) number = 1
  }
  return { number, counter: isStoredLayoutWaiting ? Math.max(counter, number) : number }
}
