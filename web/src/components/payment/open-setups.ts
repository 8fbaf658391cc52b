/**
 * The set-ups of payment methods that their provider's page still waits for. A payer who comes back early may finish
 * there later, so every return to the window asks about them, whatever it shows, until they are done, refused or a day
 * old.
 */
import { useQueryCache } from '@pinia/colada'
import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { invalidateTeamBillingCache } from '@/composables/api/billing/billing-cache'
import { classifyConfirmPaymentMethodSetup } from '@/composables/api/billing/subscription-rules'
import { confirmPaymentMethodSetup } from '@/composables/api/usePaymentMethods'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorStatus, shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { toastApiError } from '@/lib/api-error-toast'
import { clearPurchaseReturn } from '@/utils/purchase-intent'
import { isRecord } from '@/utils/records'
import { useStoredJson } from '@/utils/stored-json'
import { toastSetupOutcome } from './confirm-setup'

const GIVEN_UP_AFTER_MS = 24 * 3600_000

export interface SetupRequest {
  mandateId: string
  teamId: string
  setAsDefault: boolean
  /** The payer has agreed to pay the open invoice with the new method. */
  retryOpenInvoice: boolean
}
type OpenSetup = SetupRequest & { leftAt: number }

const isOpenSetup = (value: unknown): value is OpenSetup =>
  isRecord(value) &&
  typeof value.mandateId === 'string' &&
  typeof value.teamId === 'string' &&
  typeof value.leftAt === 'number'

/** Whether a set-up is still open after a failure: the server was not reached, or the session has to be renewed. */
const isSetupStillOpen = (failure: unknown) =>
  shouldPreserveIdempotencyKeyOnError(failure) || apiErrorStatus(failure) === 401

export const useOpenSetups = defineStore('open-setups', () => {
  const queryCache = useQueryCache()
  const setups = useStoredJson('tavro.billing.open-setups', (stored) =>
    Array.isArray(stored) ? stored.filter(isOpenSetup) : [],
  )
  const asking = new Set<string>()

  function forget(mandateId: string) {
    setups.value = setups.value.filter((each) => each.mandateId !== mandateId)
  }

  /** Call it when the team orders a plan anew: the server then closes the set-ups of earlier orders. */
  function forgetOrders(team: string) {
    setups.value = setups.value.filter(({ teamId, retryOpenInvoice }) => teamId !== team || !retryOpenInvoice)
  }

  function keep(setup: SetupRequest) {
    forget(setup.mandateId)
    setups.value = [...setups.value, { ...setup, leftAt: Date.now() }]
  }

  /** Passes on why a confirmation has failed, and keeps its set-up if that is still open: the card was entered. */
  function keepAfter(failure: unknown, setup: SetupRequest): never {
    if (isSetupStillOpen(failure)) keep(setup)
    throw failure
  }

  async function ask({ leftAt, ...setup }: OpenSetup) {
    const { mandateId, teamId } = setup
    if (Date.now() - leftAt > GIVEN_UP_AFTER_MS) return forget(mandateId)
    if (asking.has(mandateId)) return
    asking.add(mandateId)
    try {
      const outcome = classifyConfirmPaymentMethodSetup(await confirmPaymentMethodSetup(setup, teamId))
      if (outcome.kind === 'mandate-incomplete') return
      forget(mandateId)
      invalidateTeamBillingCache(queryCache, teamId)
      if (outcome.kind === 'saved-and-paid') clearPurchaseReturn()
      toastSetupOutcome(outcome, renderI18nMessage)
    } catch (error) {
      if (isSetupStillOpen(error)) return
      forget(mandateId)
      toastApiError(error, renderI18nMessage('billing.paymentMethods.setupFailed'))
    } finally {
      asking.delete(mandateId)
    }
  }

  const askAll = () => Promise.all(setups.value.map(ask))
  useEventListener(window, 'focus', askAll)

  return { keep, keepAfter, forget, forgetOrders, askAll }
})
