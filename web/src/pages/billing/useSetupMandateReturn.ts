/*
 * Watches the billing page's address for a returned set-up and takes each mandate through once.
 * `handle` picks the team and checks the rights, then `finish` settles whether to pay, sends the
 * confirmation and acts on its outcome: a hand-off to the bank, a notice, or the plan purchase
 * that was waiting. The question is shared state: `wantsToPay` waits on it, the page answers it
 * through the returned function, and `decline` answers no when the team changes or the page is
 * left. At the end the return parameters are removed from the address.
 */
import { useConfirmDialog } from '@vueuse/core'
import { type MaybeRefOrGetter, onDeactivated, toValue, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRoute, useRouter } from 'vue-router'
import { isHostedRedirectDescriptor } from '@/components/payment/checkout-handoff'
import { toastSetupOutcome } from '@/components/payment/confirm-setup'
import { usePayments } from '@/components/payment/payments'
import { useHostedCheckout } from '@/components/payment/useHostedCheckout'
import { classifyConfirmPaymentMethodSetup } from '@/composables/api/billing/subscription-rules'
import { useAddressQuery } from '@/composables/useAddressQuery'
import { getCurrentTeamId } from '@/lib/api-client'
import { toastApiError } from '@/lib/api-error-toast'
import { canManageTeamRole, normalizeTeamRole, TEAM_ROLE_UNSPECIFIED } from '@/lib/team-api'
import { useTeamStore } from '@/store/team'
import {
  BILLING_PAGE_PATH,
  buildBillingCheckoutReturnPath,
  hasCancelHint,
  parsePaymentMethodSetupReturnQuery,
} from '@/utils/payment-return'
import { clearPurchaseReturn, readPurchaseReturn } from '@/utils/purchase-intent'
import { firstQueryValue } from '@/utils/query-values'

type SetupReturn = NonNullable<ReturnType<typeof parsePaymentMethodSetupReturnQuery>>

/**
 * Removed from the address after handling, while others stay. A parameter that a return newly
 * brings must be added here, or it remains in the address.
 */
const RETURN_PARAMETERS = [
  'setup_mandate_id',
  'set_as_default',
  'retry_open_invoice',
  'session_id',
  'flow',
  'team_id',
  'redirect_status',
  'type',
  'setup_intent',
  'setup_intent_client_secret',
]

/**
 * Finishes saving a payment method when the provider's own page has sent the window back. The open invoice is paid
 * with it only on a click: the one that began the set-up in this window, or the answer to the returned question.
 */
export function useSetupMandateReturn(
  onConfirmed?: () => void,
  canManageBilling: MaybeRefOrGetter<boolean> = true,
) {
  const { t } = useI18n()
  const route = useRoute()
  const router = useRouter()
  const address = useAddressQuery()
  const teamStore = useTeamStore()
  const handOff = useHostedCheckout()
  const payments = usePayments()
  const question = useConfirmDialog<void, boolean>()
  const findTeam = (teamId: string) => teamStore.teams.find(({ team_id }) => team_id === teamId)

  function returnTeamId(): string {
    const named = firstQueryValue(route.query.team_id)
    // The team named in the address wins if the payer belongs to it, or if the list of teams is
    // still empty and can't tell. Otherwise the current team is used.
    return named && (teamStore.teams.length === 0 || findTeam(named)) ? named : getCurrentTeamId()
  }

  function mayConfirmFor(teamId: string): boolean {
    // An unspecified role passes on `canManageBilling` alone; a known one must also be allowed to
    // manage the team.
    const role = normalizeTeamRole(findTeam(teamId)?.role)
    return (
      !!teamId && toValue(canManageBilling) && (role === TEAM_ROLE_UNSPECIFIED || canManageTeamRole(role))
    )
  }

  /** Continues the plan purchase for which the method was added. */
  async function resumePurchase(teamId: string) {
    const purchase = readPurchaseReturn()
    if (purchase?.teamId !== teamId) return
    // Cleared before moving on, so the purchase is resumed once. One remembered for another team
    // has already been left in place above.
    clearPurchaseReturn()
    // The team is switched first, so that the plan's page opens for the team that was buying.
    if (teamId !== getCurrentTeamId() && findTeam(teamId)) await teamStore.setCurrentTeamId(teamId)
    await router.replace(purchase.path)
  }

  async function wantsToPay({ retryOpenInvoice, mandateId }: SetupReturn, teamId: string): Promise<boolean> {
    if (!retryOpenInvoice) return false
    // Consent given when the set-up began comes before the checks below, so it holds even if
    // another team is current now.
    if (payments.hasAgreedToPay(mandateId)) return true
    // The page, and the amount in the question, are those of the current team.
    if (teamId !== getCurrentTeamId() || hasCancelHint(route.query)) return false
    // Waits until the page or `decline` answers. Until then nothing is confirmed and the address
    // keeps its parameters.
    const { data: pays } = await question.reveal()
    return !!pays
  }

  function decline() {
    if (question.isRevealed.value) question.confirm(false)
  }
  // Runs synchronously, so the question is closed before the page can render another team's
  // figures beneath it.
  watch(getCurrentTeamId, decline, { flush: 'sync' })
  onDeactivated(decline)

  async function finish(setup: SetupReturn, teamId: string) {
    // Read before the first wait, because the route may be a different one by the time the answers
    // arrive.
    const wasLeftByPayer = hasCancelHint(route.query)
    const request = { ...setup, teamId, retryOpenInvoice: await wantsToPay(setup, teamId) }
    const answer = await payments.confirmSetup(request, address.isShown)
    const outcome = classifyConfirmPaymentMethodSetup(answer)
    if (wasLeftByPayer) payments.end(setup.mandateId)
    // Once the invoice is paid as well, the remembered purchase is dropped. Only the plain 'saved'
    // outcome at the end resumes it.
    if (outcome.kind === 'saved-and-paid') clearPurchaseReturn()
    const { checkout, intent_id: intentId } = answer.retry_intent ?? {}
    // Don't leave the page if the user has opened another one since.
    const mayLeave = address.isShown()
    if (
      mayLeave &&
      outcome.kind === 'saved-retry-action' &&
      checkout &&
      isHostedRedirectDescriptor(checkout)
    ) {
      // The method is already saved here, so the callback runs before the window goes to the
      // bank's page. The early return skips the notice.
      onConfirmed?.()
      const returnPath = buildBillingCheckoutReturnPath({ intentId, flow: 'past-due' })
      await handOff(checkout, { returnPath })
      return
    }
    toastSetupOutcome(outcome, t)
    // Covers each outcome whose kind begins with 'saved', including those where the invoice was
    // not paid.
    if (outcome.kind.startsWith('saved')) onConfirmed?.()
    if (mayLeave && outcome.kind === 'saved') await resumePurchase(teamId)
  }

  const handled = new Set<string>()
  async function handle(setup: SetupReturn) {
    const teamId = returnTeamId()
    // Noted before any waiting, so a change of the address during the confirmation can't start the
    // same mandate twice. It also stays noted after a failure, as long as this instance lives.
    handled.add(setup.mandateId)
    const stopTelling = payments.tellMyself()
    try {
      if (mayConfirmFor(teamId)) await finish(setup, teamId)
    } catch (error) {
      toastApiError(error, t('billing.paymentMethods.setupFailed'))
    } finally {
      stopTelling()
      // Runs after a failure or missing rights too, so reopening the cleaned address doesn't begin
      // the set-up again.
      for (const name of RETURN_PARAMETERS) address.write(name, undefined)
    }
  }

  // The page stays alive behind other settings pages. Their addresses don't count.
  watch(
    () => (route.path === BILLING_PAGE_PATH ? parsePaymentMethodSetupReturnQuery(route.query) : null),
    (setup) => {
      if (setup && !handled.has(setup.mandateId)) void handle(setup)
    },
    { immediate: true },
  )

  return { isAskingToPay: question.isRevealed, answerToPay: question.confirm }
}
