import { onMounted, shallowRef } from 'vue'
import { ONBOARDING_KEYS } from '@/lib/onboarding-session'
import { safeSessionGet, safeSessionRemove } from '@/utils/safe-storage'

/** Whoever has just signed in, or finished the first steps, sees the workspace come towards them, once. */
export function useEntryAnimation() {
  const isEntering = shallowRef(safeSessionGet(ONBOARDING_KEYS.entryAnimation) === '1')
  if (isEntering.value) {
    safeSessionRemove(ONBOARDING_KEYS.entryAnimation)
    // The first frame draws where the movement starts.
    onMounted(() => requestAnimationFrame(() => requestAnimationFrame(() => (isEntering.value = false))))
  }
  return isEntering
}
