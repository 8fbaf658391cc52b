import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { formatCreditMicros } from '@/composables/api/billing/billing-formatters'
import {
  includedBudgetRemaining,
  includedBudgetRemainingPercent,
  pickPrimarySubscription,
  planNameOf,
} from '@/composables/api/billing/subscription-models'
import { TAVRO_NAMESPACE, useBillingUsage, useSubscriptions } from '@/composables/api/useBilling'
import { useStorefront } from '@/composables/api/useStorefront'
import { currentTeamId } from '@/lib/api-client'
import { formatDate } from '@/utils/date-time'
import { menuUpgradeTarget } from './upgrade-target'

/** What the user menu says of the team's plan. After a failed read it shows no figure, not an old one. */
export function usePlanSummary() {
  const { t } = useI18n()
  const hasTeam = () => !!currentTeamId.value
  const storefront = useStorefront('STOREFRONT_SURFACE_DEFAULT', hasTeam)
  const usage = useBillingUsage(hasTeam)
  const subscriptions = useSubscriptions(TAVRO_NAMESPACE, hasTeam)

  const budget = computed(() => (usage.error.value ? undefined : usage.data.value?.included))
  const remainingPercent = computed(() => includedBudgetRemainingPercent(budget.value))

  function describeAllowance() {
    if (usage.error.value) return t('billing.loadFailed')
    if (!usage.data.value && usage.isLoading.value) return t('common.loading')
    if (remainingPercent.value === null) return t('sidebar.quotaUnavailable')
    const date = formatDate(usage.data.value?.period_end)
    return date && t('billing.usage.resetsOn', { date })
  }

  const allowance = computed(() => {
    const left = includedBudgetRemaining(budget.value)
    return {
      title:
        planNameOf(pickPrimarySubscription(subscriptions.data.value)) || t('billing.usage.includedTitle'),
      value: left
        ? [left.remaining, left.limit].map((micros) => formatCreditMicros(String(micros))).join(' / ')
        : '—',
      description: describeAllowance(),
    }
  })

  return {
    remainingPercent,
    allowance,
    upgradeTarget: computed(() =>
      storefront.error.value ? undefined : menuUpgradeTarget(storefront.data.value),
    ),
    refresh() {
      for (const query of [storefront, usage, subscriptions]) void query.refresh()
    },
  }
}
