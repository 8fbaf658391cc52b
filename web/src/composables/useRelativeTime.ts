/*
 * Derives a text from a date and formats it again whenever the date, the language or a 30-second
 * counter changes.
 */
import { useInterval } from '@vueuse/core'
import { ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { type DateInput, formatRelativeTime } from '@/utils/date-time'

const TICK_MS = 30_000

/** "3 minutes ago", which stays true while it is on the screen. */
export function useRelativeTime(at: () => DateInput, fallback = '') {
  const { locale } = useI18n()
  const ticks = useInterval(TICK_MS)
  const text = ref('')
  // The callback never reads `ticks`: it is a source only so that time passing triggers it.
  watch(
    [at, locale, ticks],
    () => {
      text.value = formatRelativeTime(at(), { locale: locale.value, fallback })
    },
    { immediate: true },
  )
  return text
}
