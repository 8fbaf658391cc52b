import { promiseTimeout } from '@vueuse/core'
import { nextTick } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import type { CheckoutDescriptor } from '@/composables/api/billing/payment-types'
import { getCurrentTeamId } from '@/lib/api-client'
import { UserFacingError } from '@/lib/api-error'
import { useDesktopShell } from '@/lib/desktop-shell'
import { BILLING_CHECKOUT_RETURN_PATH, withTeam } from '@/utils/payment-return'
import { clearPurchaseReturn } from '@/utils/purchase-intent'
import { type HandOffOptions, performHostedCheckoutRedirect } from './checkout-handoff'
import { usePayments } from './payments'

const STAYING_MS = 100

const next = (target: EventTarget | undefined, name: string) =>
  new Promise((resolve) => target?.addEventListener(name, resolve, { once: true }))

/**
 * Hands a payment to its provider's page. The result is true once the caller's dialog has nothing left to wait for:
 *
 * - On the desktop the page opens in the system's browser and the window stays, so that is at once. The window opens
 *   the return address itself when it next gets the focus.
 * - In a browser the page is left, so that is never, unless Back brings it out of the browser's cache. It fails when
 *   the payer stays because of unsaved changes.
 */
export function useHostedCheckout() {
  const router = useRouter()
  const { t, locale } = useI18n()
  const isDesktop = useDesktopShell()
  const payments = usePayments()

  return async function handOff(descriptor: CheckoutDescriptor, options: HandOffOptions): Promise<boolean> {
    const path = options.returnPath || BILLING_CHECKOUT_RETURN_PATH
    const isPayment = path.startsWith(BILLING_CHECKOUT_RETURN_PATH)
    // A method that is added elsewhere has nothing to do with a purchase that was left at the plans.
    if (!isPayment && router.currentRoute.value.name !== 'plans') clearPurchaseReturn()
    const teamId = getCurrentTeamId()
    const returnPath = withTeam(path, teamId)
    /** The page that opens tells what it sees. The store hears the same `focus`, and would tell it, too. */
    async function comeBack() {
      await router.push(returnPath)
      await nextTick()
    }

    const { searchParams } = new URL(path, location.origin)
    const parameter = (name: string) => searchParams.get(name) ?? undefined
    const ids = { intentId: parameter('intent_id'), mandateId: parameter('setup_mandate_id') }

    const stayed = next(window.navigation, 'navigateerror')
    const hasLeft = await performHostedCheckoutRedirect(descriptor, {
      locale: locale.value,
      ...options,
      returnPath,
    })
    if (!hasLeft) return false
    payments.leave({ flow: parameter('flow') ?? 'setup', teamId }, ids)
    if (isDesktop) {
      void next(window, 'focus').then(comeBack).finally(payments.tellMyself())
      return true
    }
    // A page that does leave reports the same error as its last act, and no timer of it fires any more.
    const hasStayed = stayed.then(() => promiseTimeout(STAYING_MS)).then(() => true)
    if (await Promise.race([next(window, 'pageshow').then(() => false), hasStayed])) {
      throw new UserFacingError(
        t(isPayment ? 'billing.checkoutReturn.actionIncomplete' : 'errors.PAYMENT_METHOD_SETUP_INCOMPLETE'),
      )
    }
    await comeBack()
    return true
  }
}
