import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import type { CheckoutDescriptor } from '@/composables/api/payment-types'
import { getCurrentTeamId } from '@/lib/api-client'
import { useDesktopShell } from '@/lib/desktop-shell'
import { BILLING_CHECKOUT_RETURN_PATH } from '@/utils/payment-return'
import { type HandOffOptions, performHostedCheckoutRedirect } from './checkout-handoff'

const nextWindowEvent = (name: 'focus' | 'pageshow') =>
  new Promise((resolve) => window.addEventListener(name, resolve, { once: true }))

/**
 * Hands a payment to its provider's page. The result is true once the caller's dialog has nothing left to wait for:
 *
 * - On the desktop the page opens in the system's browser and the window stays, so that is at once. The window opens
 *   the return address itself when it next gets the focus.
 * - In a browser the page is left, so that is never, unless Back brings it out of the browser's cache.
 */
export function useHostedCheckout() {
  const router = useRouter()
  const { locale } = useI18n()
  const isDesktop = useDesktopShell()

  return async function handOff(descriptor: CheckoutDescriptor, options: HandOffOptions): Promise<boolean> {
    const teamId = getCurrentTeamId()
    let returnPath = options.returnPath || BILLING_CHECKOUT_RETURN_PATH
    const isPayment = returnPath.startsWith(BILLING_CHECKOUT_RETURN_PATH)
    // The system's browser has a current team of its own.
    if (isDesktop && isPayment) {
      returnPath += `${returnPath.includes('?') ? '&' : '?'}${new URLSearchParams({ team_id: teamId })}`
    }
    const hasLeft = await performHostedCheckoutRedirect(descriptor, {
      locale: locale.value,
      ...options,
      returnPath,
    })
    if (!hasLeft) return false

    const returned = nextWindowEvent(isDesktop ? 'focus' : 'pageshow').then(async () => {
      // A set-up's address names no team: it would be confirmed for the wrong one.
      if (isPayment || getCurrentTeamId() === teamId) await router.push(returnPath)
    })
    if (!isDesktop) await returned
    return true
  }
}
