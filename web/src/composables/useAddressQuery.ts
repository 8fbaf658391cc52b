import { inject, onActivated, onDeactivated } from 'vue'
import { matchedRouteKey, useRouter } from 'vue-router'
import { pageAddressOf, readQueryValue } from '@/lib/page-address'

/**
 * The parameters of the address, for one screen. A screen may stay mounted while another one is shown. The address is
 * then the other's, so what the screen writes is dropped.
 */
export function useAddressQuery() {
  const router = useRouter()
  const { write, isWriting, comingQuery } = pageAddressOf(router)
  const drawnRoute = inject(matchedRouteKey, undefined)
  let ownRoute = drawnRoute?.value
  let isActive = true
  onActivated(() => {
    ownRoute = drawnRoute?.value
    isActive = true
  })
  onDeactivated(() => {
    isActive = false
  })
  /** Checks the route as well: it changes a moment before its former screen is deactivated. */
  const isShown = () => isActive && (!ownRoute || router.currentRoute.value.matched.includes(ownRoute))

  return {
    isShown,
    isWriting,
    comingQuery,
    read: (key: string) => readQueryValue(router.currentRoute.value.query, key),
    write(key: string, value: string | undefined) {
      if (isShown()) write(key, value)
    },
  }
}
