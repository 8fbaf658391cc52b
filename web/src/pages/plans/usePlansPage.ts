import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { until } from '@vueuse/core'
import { computed, onMounted, onScopeDispose, ref, shallowRef, watch, watchPostEffect } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRoute, useRouter } from 'vue-router'
import { invalidateTeamBillingCache } from '@/composables/api/billing/billing-cache'
import type { StorefrontCard } from '@/composables/api/billing/billing-types'
import { useCanManageBilling } from '@/composables/api/useBilling'
import { useStorefront } from '@/composables/api/useStorefront'
import { useSubscriptionBilling } from '@/composables/api/useSubscriptionBilling'
import { currentTeamId, getCurrentTeamId } from '@/lib/api-client'
import { toastApiError } from '@/lib/api-error-toast'
import { useUndoScheduledChange } from '@/components/billing/useUndoScheduledChange'
import { createGeneration } from '@/utils/generation'
import {
  autoPurchaseAttempted,
  purchasePlan,
  rememberAutoPurchase,
  requestedPlanCard,
} from '@/utils/purchase-intent'
import { asRecord, asText } from '@/utils/records'
import { dialogFor, type PlanDialog, situationOf, stepFor } from './plan-selection'

/** Turns a chosen card, or the plan that the address asks for, into the dialog that fits the team. */
export function usePlansPage() {
  const { t } = useI18n()
  const route = useRoute()
  const router = useRouter()
  const queryCache = useQueryCache()
  const canManage = useCanManageBilling()
  const { undo, isUndoing } = useUndoScheduledChange()
  const generation = createGeneration()

  const isForNewTeam = computed(() => route.query.flow === 'new-team')
  const requestedPlan = computed(() => (isForNewTeam.value ? '' : purchasePlan(route.query.plan)))
  const billing = useSubscriptionBilling(() => !isForNewTeam.value)
  const catalog = useStorefront('STOREFRONT_SURFACE_DEFAULT', () => !isForNewTeam.value)
  // The cache may hold the current team's subscriptions, which say nothing about a new team.
  const situation = computed(() => situationOf(isForNewTeam.value ? [] : billing.subscriptions.value))

  const shownDialog = ref<PlanDialog>()
  const activeDialogCard = shallowRef<StorefrontCard>()

  function open(dialog: PlanDialog | undefined, card: StorefrontCard) {
    activeDialogCard.value = card
    shownDialog.value = dialog
  }

  function onSelect(card: StorefrontCard) {
    if (isForNewTeam.value) {
      if (card.is_default_plan) void router.push({ name: 'create-team', query: { intent: 'new' } })
      return
    }
    if (!canManage.value || !billing.ready.value || isUndoing.value) return
    const step = stepFor(card, situation.value)
    if (step === 'undo-change') void undo(situation.value.managed!.subscription_id)
    else open(step, card)
  }

  watch(
    currentTeamId,
    () => {
      generation.advance()
      shownDialog.value = undefined
    },
    { flush: 'sync' },
  )
  onScopeDispose(generation.advance)

  /** The last purchase that an address started. The session's marker isn't enough, since storing it may fail. */
  const attemptedPurchase = ref('')
  /** The team that the address means. Another one may be current after a while, a reload or a way back. */
  const addressedTeamId = asText(asRecord(history.state).planTeamId) || getCurrentTeamId()
  history.replaceState({ ...asRecord(history.state), planTeamId: addressedTeamId }, '')
  const purchaseKey = computed(() => `${getCurrentTeamId()}:${requestedPlan.value}`)
  const automaticPurchase = computed(
    () =>
      canManage.value &&
      !!requestedPlan.value &&
      !!addressedTeamId &&
      addressedTeamId === getCurrentTeamId() &&
      attemptedPurchase.value !== purchaseKey.value &&
      !autoPurchaseAttempted(purchaseKey.value) &&
      !billing.error.value &&
      !catalog.error.value,
  )
  // Cached answers from an earlier visit could open a dialog that no longer fits.
  const isUpToDate = () =>
    billing.ready.value &&
    billing.asyncStatus.value === 'idle' &&
    !!catalog.data.value &&
    !catalog.isLoading.value
  function startRequestedPurchase() {
    if (!automaticPurchase.value || !isUpToDate()) return
    attemptedPurchase.value = purchaseKey.value
    rememberAutoPurchase(purchaseKey.value)
    const purchaseCard = requestedPlanCard(catalog.data.value?.cards ?? [], requestedPlan.value)
    if (purchaseCard) open(dialogFor(purchaseCard, situation.value), purchaseCard)
  }
  // Reading anew begins when the page is mounted. Until then, what is known from an earlier visit looks up to date.
  onMounted(() => watchPostEffect(startRequestedPurchase))

  /** The team has subscribed meanwhile, perhaps in another window: the purchase becomes a change of plan. */
  async function onCheckoutConflict(card: StorefrontCard) {
    const isCurrent = generation.begin()
    try {
      await billing.refetch()
      // The closing dialog has all billing data read again, and this read then ends with the former list.
      await until(billing.asyncStatus).toBe('idle')
      await catalog.refetch()
    } catch (error) {
      if (isCurrent()) toastApiError(error, t('billing.subscription.managementLoadFailed'))
      return
    }
    if (!isCurrent()) return
    // The card may have become the team's own plan, from which no way leads to itself.
    const now = catalog.data.value?.cards?.find(({ listing_id }) => listing_id === card.listing_id) ?? card
    const dialog = situation.value.isCanChangePlan ? dialogFor(now, situation.value) : undefined
    if (dialog) open(dialog, now)
    else toast.error(t('errors.SUBSCRIPTION_ALREADY_ACTIVE'))
  }

  return {
    isForNewTeam,
    requestedPlan,
    canManage,
    billing,
    catalog: catalog.data,
    situation,
    isUndoing,
    automaticPurchase,
    activeDialogCard,
    onSelect,
    onCheckoutConflict,
    onBillingUpdated: () => invalidateTeamBillingCache(queryCache, getCurrentTeamId()),
    dialogModel: (dialog: PlanDialog) => ({
      open: shownDialog.value === dialog,
      'onUpdate:open'(isOpen: boolean) {
        if (!isOpen && shownDialog.value === dialog) shownDialog.value = undefined
      },
    }),
  }
}
