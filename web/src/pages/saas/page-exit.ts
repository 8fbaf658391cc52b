import { computed, ref } from 'vue'
import { type RouteLocationRaw, useRouter } from 'vue-router'
import { promiseTimeout } from '@vueuse/core'
import { ONBOARDING_KEYS } from '@/lib/onboarding-session'
import { safeSessionRemove, safeSessionSet } from '@/utils/safe-storage'

const EXIT_MS = 175

/** The exit of a page in front of the application: its column, which carries `exitClass`, shrinks and fades. */
export function usePageExit() {
  const router = useRouter()
  const exiting = ref(false)
  const exitClass = computed(
    () =>
      exiting.value &&
      'transition-[scale,opacity] duration-175 ease-out motion-safe:scale-88 motion-safe:opacity-0',
  )
  const own = router.currentRoute.value.name
  const isShown = () => router.currentRoute.value.name === own

  function playExit(duration = EXIT_MS): Promise<void> {
    exiting.value = true
    return promiseTimeout(duration)
  }

  /** Leaves for the workspace, which then plays its entry animation. */
  async function leaveTo(destination: RouteLocationRaw) {
    safeSessionSet(ONBOARDING_KEYS.entryAnimation, '1')
    await playExit()
    try {
      // The user may have gone elsewhere meanwhile.
      if (isShown()) await router.replace(destination)
    } finally {
      // The page must not stay invisible if the navigation was refused, failed or led back here.
      if (isShown()) {
        exiting.value = false
        safeSessionRemove(ONBOARDING_KEYS.entryAnimation)
      }
    }
  }

  return { exiting, exitClass, playExit, leaveTo }
}
