import { onMounted, shallowRef } from 'vue'
import { ONBOARDING_KEYS } from '@/lib/onboarding-session'
import { safeSessionGet, safeSessionRemove } from '@/utils/safe-storage'

/** Zooms the workspace in once, after a sign-in or the onboarding. */
export function useEntryAnimation() {
  const isEntering = shallowRef(safeSessionGet(ONBOARDING_KEYS.entryAnimation) === '1')
  if (isEntering.value) {
    safeSessionRemove(ONBOARDING_KEYS.entryAnimation)
    // The first frame draws where the movement starts.
    onMounted(() => requestAnimationFrame(() => requestAnimationFrame(() => (isEntering.value = false))))
  }
  return isEntering
}
