import { onScopeDispose, shallowRef } from 'vue'
import {
  isNavigationFailure,
  NavigationFailureType,
  onBeforeRouteLeave,
  type RouteLocationNormalized,
  useRouter,
} from 'vue-router'

/** In a hidden window nothing tells that a transition ended. */
const LONGEST_EXIT_MS = 100

/** Lets the section fade out before another screen takes its place. */
export function useSectionExit() {
  const router = useRouter()
  const isShown = shallowRef(true)
  let hasLeft = () => {}

  let wayOut: RouteLocationNormalized | undefined
  onBeforeRouteLeave((to) => void (wayOut = to))

  // The way out may end here after all. A navigation that only gave way to a newer one says nothing yet.
  const stopFollowing = [
    // Not before the navigation is allowed and the next screen loaded: until then, there would be an empty page.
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
