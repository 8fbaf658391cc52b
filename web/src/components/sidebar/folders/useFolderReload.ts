import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { useWorkdirsStore } from '@/store/workdirs'

/**
 * Reads a bot's folders again after a change. A failure is reported as one of the reading: told that the change failed,
 * the user would make it a second time.
 */
export function useFolderReload() {
  const { t } = useI18n()
  const workdirs = useWorkdirsStore()
  return (botId: string) =>
    workdirs.refreshWorkdirs(botId).catch((error: unknown) => toastApiError(error, t('common.loadFailed')))
}
