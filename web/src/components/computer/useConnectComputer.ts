import { useQueryCache } from '@pinia/colada'
import { postUsersMeRuntimes, type RemoteRuntime } from '@tavro/sdk'
import { ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { ACCOUNT_RUNTIMES_KEY } from './use-computer-access'

/** Makes the key for a new computer. The caller shows it in a `connect-computer-dialog`. */
export function useConnectComputer() {
  const { t } = useI18n()
  const cache = useQueryCache()
  const connectOpen = ref(false)
  const connectCredential = shallowRef<RemoteRuntime>()
  const creating = ref(false)

  async function startConnect() {
    if (creating.value) return
    creating.value = true
    try {
      connectCredential.value = (await postUsersMeRuntimes({ body: { name: '' }, throwOnError: true })).data
      connectOpen.value = true
      // A failed read is the error of its own query.
      cache.invalidateQueries({ key: ACCOUNT_RUNTIMES_KEY }).catch(() => {})
    } catch (failure) {
      toastApiError(failure, t('runtimes.connectDialog.createFailed'))
    } finally {
      creating.value = false
    }
  }

  return { connectOpen, connectCredential, creating, startConnect }
}
