import { getLocalTimeZone, resetLocalTimeZone, today as todayIn } from '@internationalized/date'
import { onActivated, shallowRef } from 'vue'
import { useVisiblePoll } from './useVisiblePoll'

/** The local day, also on a page that stays open over midnight or on a journey. */
export function useToday() {
  const today = shallowRef(todayIn(getLocalTimeZone()))
  function follow() {
    // The library would keep the first time zone that it saw.
    resetLocalTimeZone()
    const now = todayIn(getLocalTimeZone())
    if (now.compare(today.value) !== 0) today.value = now
  }
  useVisiblePoll(follow, 60_000)
  // Registered before the caller's own hook, which already needs the day.
  onActivated(follow)
  return today
}
