/** The message views and the markdown parser are a chunk of their own: the composer doesn't wait for them. */
import { defineAsyncComponent, ref, watchEffect } from 'vue'
import { isChunkLoadError, reloadForChunkLoadError, withStylesheetRecovery } from '@/lib/chunk-load-error'
import { prefetchInIdle } from '@/lib/idle-prefetch'

const loadTranscript = withStylesheetRecovery(() => import('./chat-transcript.vue'))

export const ChatTranscript = defineAsyncComponent({
  loader: loadTranscript,
  onError(error, _retry, fail) {
    const recover = () => {
      if (!isChunkLoadError(error) || !reloadForChunkLoadError()) fail()
    }
    if (navigator.onLine) recover()
    else window.addEventListener('online', recover, { once: true })
  },
})

/** True from the first moment at which the transcript is needed. Until then its chunk is fetched in idle time. */
export function useTranscriptDue(isNeeded: () => boolean) {
  const isDue = ref(false)
  watchEffect(() => {
    isDue.value ||= isNeeded()
  })
  if (!isDue.value) prefetchInIdle([loadTranscript])
  return isDue
}
