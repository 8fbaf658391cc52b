/** The message views and the markdown parser are a chunk of their own: the composer doesn't wait for them. */
import { ref, watchEffect } from 'vue'
import { loadOrReload, withStylesheetRecovery } from '@/lib/chunk-load-error'
import { prefetchInIdle } from '@/lib/idle-prefetch'
import { lazyComponent } from '@/lib/lazy-component'

const loadTranscript = withStylesheetRecovery(() => import('./chat-transcript.vue'))

export const ChatTranscript = lazyComponent(() => loadOrReload(loadTranscript))

/** True from the first moment at which the transcript is needed. Until then its chunk is fetched in idle time. */
export function useTranscriptDue(isNeeded: () => boolean) {
  const isDue = ref(false)
  watchEffect(() => {
    isDue.value ||= isNeeded()
  })
  if (!isDue.value) prefetchInIdle([loadTranscript])
  return isDue
}
