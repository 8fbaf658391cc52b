import { useI18n } from 'vue-i18n'
import { formatDateTimeMedium } from '@/utils/date-time'

export function usePeopleDate() {
  const { t, locale } = useI18n()
  return (time = '') =>
    formatDateTimeMedium(time, { locale: locale.value, fallback: t('people.never'), invalidFallback: time })
}
