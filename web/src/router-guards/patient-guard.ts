/** Keeps a navigation waiting while the server is away, instead of taking the user for signed out. */
import { shallowRef } from 'vue'
import type { NavigationGuardReturn, RouteLocationNormalized, Router } from 'vue-router'
import { backoffMs } from '@shared/backoff'
import { apiErrorStatus } from '@/lib/api-error'
import { buildLoginRedirect } from '@/lib/return-address'
import { createGeneration } from '@/utils/generation'

/** After this wait, the user is shown that something is under way. */
const QUIET_MS = 1000
const [FIRST_RETRY_MS, LONGEST_RETRY_MS] = [500, 4000]

export interface HeldNavigation {
  /** Missing while the server has simply not answered yet. */
  failure?: unknown
  /** Asks again at once after a failure. */
  retry: () => void
}

/** The navigation that has been waiting for a while, if there is one. */
export const heldNavigation = shallowRef<HeldNavigation>()

type Decide = (to: RouteLocationNormalized) => Promise<NavigationGuardReturn>

/** Repeats a decision until it no longer fails. Only the answer 401 means that nobody is signed in. */
export function createPatientGuard(decide: Decide) {
  const navigations = createGeneration()

  return async (to: RouteLocationNormalized): Promise<NavigationGuardReturn> => {
    const isNewest = navigations.supersede()
    heldNavigation.value = undefined
    let held: HeldNavigation = { retry() {} }
    let isLate = false
    function hold(changes: Partial<HeldNavigation>) {
      held = { ...held, ...changes }
      if (isLate && isNewest()) heldNavigation.value = held
    }
    const timer = setTimeout(() => {
      isLate = true
      hold({})
    }, QUIET_MS)

    try {
      for (let failures = 0; isNewest(); failures++) {
        try {
          return await decide(to)
        } catch (failure) {
          if (apiErrorStatus(failure) === 401) return buildLoginRedirect(to.fullPath)
          console.warn('[router] the server is asked again', failure)
          await new Promise<void>((retry) => {
            hold({ failure, retry })
            setTimeout(retry, backoffMs(failures, FIRST_RETRY_MS, LONGEST_RETRY_MS))
          })
        }
      }
      return false
    } finally {
      clearTimeout(timer)
      if (isNewest()) heldNavigation.value = undefined
    }
  }
}

/** Tells the user that a page's code is under way. To be called after the guards, which tell of their own waits. */
export function tellOfSlowPages(router: Router) {
  const loading: HeldNavigation = { retry() {} }
  let timer: ReturnType<typeof setTimeout>
  function end() {
    clearTimeout(timer)
    if (heldNavigation.value === loading) heldNavigation.value = undefined
  }
  router.beforeEach(() => {
    end()
    timer = setTimeout(() => (heldNavigation.value = loading), QUIET_MS)
  })
  router.afterEach(end)
  router.onError(end)
}
