import { onScopeDispose, shallowRef } from 'vue'
import {
  isNavigationFailure,
  NavigationFailureType,
  onBeforeRouteLeave,
  type RouteLocationNormalized,
  useRouter,
} from 'vue-router'

/** The exit ends after this time, since a hidden window doesn't report the end of a transition. */
const LONGEST_EXIT_MS = 100

/**
 * Lets the section fade out before another screen takes its place. A section that lies in another one names the ways out
 * on which that one stays: on all others it fades out with it.
 */
export function useSectionExit(leavesAlone: (to: RouteLocationNormalized) => boolean = () => true) {
  const router = useRouter()
  const isShown = shallowRef(true)
  let hasLeft = () => {}

  let wayOut: RouteLocationNormalized | undefined
  onBeforeRouteLeave((to) => void (wayOut = leavesAlone(to) ? to : undefined))

  // Show the section again if the navigation fails or returns here, but not if a newer one has replaced it.
  const stopFollowing = [
    // Fade out only once the navigation is allowed and the next screen loaded, or an empty page would show.
    router.beforeResolve(async (to) => {
      if (to !== wayOut) return
      isShown.value = false
      await new Promise<void>((resolve) => {
        hasLeft = resolve
        setTimeout(resolve, LONGEST_EXIT_MS)
      })
    }),
    router.onError(() => void (isShown.value = true)),
    router.afterEach((_to, _from, failure) => {
      if (!isNavigationFailure(failure, NavigationFailureType.cancelled)) isShown.value = true
    }),
  ]
  onScopeDispose(() => stopFollowing.forEach((stop) => stop()))

  return { isShown, noteLeft: () => hasLeft() }
}
