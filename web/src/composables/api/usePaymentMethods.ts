/** The payment methods that a team has saved. */
import { type MaybeRefOrGetter, toValue } from 'vue'
import { currentTeamId, getCurrentTeamId } from '@/lib/api-client'
import { forTeam, platformJson, platformJsonOrNull } from '@/lib/platform-api'
import { useQuery } from '@/lib/query'
import { refreshQueries } from '@/lib/refresh-queries'
import { requireTeam, scopedBillingPost, useBillingMutation } from './billing/billing-calls'
import type {
  PaymentInstrument,
  PaymentMethodSetupConfirmation,
  PaymentMethodSetupSession,
} from './billing/payment-types'

const PATH = '/finance/payment-methods'

export async function listPaymentMethods(teamId = getCurrentTeamId()): Promise<PaymentInstrument[]> {
  requireTeam(PATH, teamId)
  const answer = await platformJson<{ payment_methods?: PaymentInstrument[] }>(PATH, forTeam(teamId))
  return answer.payment_methods ?? []
}

export const createPaymentMethodSetupSession = (
  input: { providerCode?: string; idempotencyKey?: string; setAsDefault?: boolean; returnPath?: string },
  teamId?: string,
) =>
  scopedBillingPost<PaymentMethodSetupSession>(
    `${PATH}/setup-sessions`,
    {
      provider_code: input.providerCode?.trim() || undefined,
      idempotency_key: input.idempotencyKey,
      set_as_default: input.setAsDefault,
      return_path: input.returnPath || undefined,
    },
    teamId,
  )

export const confirmPaymentMethodSetup = (
  input: { mandateId: string; setAsDefault?: boolean; retryOpenInvoice?: boolean },
  teamId?: string,
) =>
  scopedBillingPost<PaymentMethodSetupConfirmation>(
    `${PATH}/setup-sessions/${encodeURIComponent(input.mandateId)}:confirm`,
    { set_as_default: input.setAsDefault ?? true, retry_open_invoice: input.retryOpenInvoice ?? false },
    teamId,
  )

export const setDefaultPaymentMethod = (paymentInstrumentId: string, teamId?: string) =>
  scopedBillingPost(`${PATH}/${encodeURIComponent(paymentInstrumentId)}:set-default`, {}, teamId)

export async function deletePaymentMethod(paymentInstrumentId: string, teamId = getCurrentTeamId()) {
  requireTeam(PATH, teamId)
  const path = `${PATH}/${encodeURIComponent(paymentInstrumentId)}`
  await platformJsonOrNull(path, { ...forTeam(teamId), method: 'DELETE' })
}

export const usePaymentMethods = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    return {
      key: ['billing', teamId, 'payment-methods'],
      enabled: !!teamId && toValue(enabled),
      query: () => listPaymentMethods(teamId),
    }
  })

export const useCreatePaymentMethodSetupSession = () =>
  useBillingMutation(createPaymentMethodSetupSession, { after: () => false })

export const useConfirmPaymentMethodSetup = () => useBillingMutation(confirmPaymentMethodSetup)

export const useSetDefaultPaymentMethod = () =>
  useBillingMutation((input: { paymentInstrumentId: string }, teamId) =>
    setDefaultPaymentMethod(input.paymentInstrumentId, teamId),
  )

export const useDeletePaymentMethod = () =>
  useBillingMutation(
    (input: { paymentInstrumentId: string }, teamId) =>
      deletePaymentMethod(input.paymentInstrumentId, teamId),
    {
      effect: (queryCache, teamId) => void refreshQueries(queryCache, ['billing', teamId, 'payment-methods']),
    },
  )
