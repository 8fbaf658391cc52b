import { inject, onActivated, onDeactivated } from 'vue'
import { matchedRouteKey, useRouter } from 'vue-router'
import { pageAddressOf, readQueryValue } from '@/lib/page-address'

/**
 * The parameters of the address, for one screen. Screens may stay mounted while another one is shown, and the address
 * is then the other's: what they write there is dropped.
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
  /** The route changes a moment before its former screen is put away. */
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
