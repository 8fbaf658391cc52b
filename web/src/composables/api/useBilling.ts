/** The cached reads of the current team's billing. Their keys begin with "billing" and the team. */
import { useMutation, useQueryCache } from '@pinia/colada'
import { getWorkspaceClasses, getWorkspaceResourceUsage } from '@tavro/sdk'
import { getActivePinia } from 'pinia'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { currentTeamId, teamHeader } from '@/lib/api-client'
import { mayBeDone } from '@/lib/api-error'
import { forTeam, jsonBodyForTeam, platformJson, platformJsonOrNull } from '@/lib/platform-api'
import { useQuery } from '@/lib/query'
import { refreshQueries } from '@/lib/refresh-queries'
import { canManageTeamRole, normalizeTeamRole, TEAM_ROLE_UNSPECIFIED } from '@/lib/team-api'
import { useTeamStore } from '@/store/team'
import { bytesPerGiB } from '@/utils/computer-capacity'
import { asRecord, asText, trimmedText } from '@/utils/records'
import { createTeamPlaceholder } from './billing/billing-cache'
import type {
  BillingSettings,
  BillingSettingsInput,
  InvoicesPage,
  LlmBillingUsage,
  PlanQuota,
  PromoCreditsPage,
  SandboxMetric,
  Subscription,
  Wallet,
  WalletTransactionsPage,
} from './billing/billing-types'

type Enabled = MaybeRefOrGetter<boolean>
/**
 * Readers trim the text and test it for truth, so blank text counts as not given, just as null
 * does.
 */
type OptionalText = MaybeRefOrGetter<string | null | undefined>

export const TAVRO_NAMESPACE = 'tavro'

/** Null for a team that has no wallet yet. */
export const useWallet = () =>
  useQuery(() => {
    // The key and the request share this captured id. An answer that arrives after a switch of
    // team is therefore still stored under the team it was asked for.
    const teamId = currentTeamId.value
    return {
      key: ['billing', teamId, 'wallet'],
      async query(): Promise<Wallet | null> {
        const answer = await platformJsonOrNull<Wallet & { wallet?: Wallet }>(
          '/finance/wallet',
          forTeam(teamId),
        )
        // The wallet may come bare or wrapped: `{ wallet: w }` gives `w`, an object without
        // `wallet` is taken as the wallet itself, and null stays null.
        return answer?.wallet ?? answer
      },
    }
  })

/** Reads one page of a list. `describe` gives what follows the team in the key, and the path to read. */
function usePagedRead<Page>(
  describe: () => { key: (string | number)[]; path: string },
  empty: Page,
  enabled: Enabled,
) {
  // Made outside the options function, which runs again for each new key, so that one placeholder
  // store serves the composable across pages.
  const { placeholderData, remember } = createTeamPlaceholder<Page>()
  return useQuery(() => {
    const teamId = currentTeamId.value
    const { key, path } = describe()
    return {
      key: ['billing', teamId, ...key],
      enabled: !!teamId && toValue(enabled),
      placeholderData,
      // A null answer becomes `empty`, so lists get a page without rows instead of null.
      // `remember` is given the team of this request, not the one that is current when the answer
      // arrives.
      query: async () => remember(teamId, (await platformJsonOrNull<Page>(path, forTeam(teamId))) ?? empty),
    }
  })
}

export interface WalletTransactionsOptions {
  cursor?: OptionalText
  beforeCursor?: OptionalText
  pageSize: MaybeRefOrGetter<number>
  category?: OptionalText
  startTime?: OptionalText
  endTime?: OptionalText
  enabled?: Enabled
}

export function useWalletTransactions(options: WalletTransactionsOptions) {
  const read = (text: OptionalText) => trimmedText(toValue(text))
  // Runs inside the options function of `usePagedRead`, so a change of any ref read here yields a
  // new key. Key and path are built from the same cleaned values, so a filter with stray blanks
  // shares the entry of the plain one.
  function describe() {
    const cursor = read(options.cursor)
    // The forward cursor wins, so the two cursors are never sent together.
    const before = cursor ? '' : read(options.beforeCursor)
    const size = Math.max(1, toValue(options.pageSize))
    // A missing category and `ALL` mean the same: both are `ALL` in the key, and neither is sent
    // to the server.
    const category = read(options.category) || 'ALL'
    const start = read(options.startTime)
    const end = read(options.endTime)
    const parameters = Object.entries({
      limit: String(size),
      cursor,
      before_cursor: before,
      category: category === 'ALL' ? '' : category,
      start_time: start,
      end_time: end,
    })
    // The prefix keeps the directions apart: a cursor `c1` gives `after:c1`, while the same text
    // as `beforeCursor` gives `before:c1`. With neither, the anchor is `latest`.
    const anchor = (cursor && `after:${cursor}`) || (before && `before:${before}`) || 'latest'
    // Empty parameters are dropped from the path. A page size of 20 with nothing else set gives
    // `?limit=20` and the key parts `latest`, 20, `ALL` and two empty texts.
    return {
      key: ['wallet-transactions', anchor, size, category, start, end],
      path: `/finance/wallet/transactions?${new URLSearchParams(parameters.filter(([, value]) => value))}`,
    }
  }
  const empty = { transactions: [], total: 0, has_more: false, has_prev: false }
  return usePagedRead<WalletTransactionsPage>(describe, empty, options.enabled ?? true)
}

/**
 * Makes a composable for a list that is read by page number, counted from 1. The outer call fixes
 * the list, the inner one takes the page, and `usePagedRead` does the reading.
 */
const offsetPaged =
  <Page>(slice: string, path: string, empty: Page) =>
  (page: MaybeRefOrGetter<number>, pageSize: MaybeRefOrGetter<number>, enabled: Enabled = true) => {
    function describe() {
      // A size below 1 is raised to 1, and a page below 1 counts as the first. Page 3 with size 20
      // gives the offset (3 - 1) * 20 = 40; page 0 gives 0.
      const size = Math.max(1, toValue(pageSize))
      return {
        key: [slice, toValue(page), toValue(pageSize)],
        path: `${path}?limit=${size}&offset=${(Math.max(1, toValue(page)) - 1) * size}`,
      }
    }
    return usePagedRead(describe, empty, enabled)
  }

export const useMyPromoCredits = offsetPaged<PromoCreditsPage>(
  'promo-credits',
  '/finance/wallet/promo-credits',
  {
    credits: [],
    total: 0,
  },
)

export const useInvoices = offsetPaged<InvoicesPage>('invoices', '/finance/invoices', {
  invoices: [],
  total: 0,
})

export async function fetchSubscriptions(
  teamId: string,
  { namespace = TAVRO_NAMESPACE, includeHistory = false, signal }: SubscriptionsRequest = {},
): Promise<Subscription[]> {
  const answer = await platformJsonOrNull<{ subscriptions?: Subscription[] }>(
    `/subscription/subscriptions?namespace=${encodeURIComponent(namespace)}&include_history=${includeHistory}`,
    { ...forTeam(teamId), signal },
  )
  // Neither a null answer nor one without the list is an error here: both give an empty list.
  return answer?.subscriptions ?? []
}

type SubscriptionsRequest = { namespace?: string; includeHistory?: boolean; signal?: AbortSignal }

export const useSubscriptions = (
  namespace: MaybeRefOrGetter<string> = TAVRO_NAMESPACE,
  enabled: Enabled = true,
  { includeHistory = false }: { includeHistory?: MaybeRefOrGetter<boolean> } = {},
) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    // Both values are part of the key because they change the answer. A list with history thus has
    // its own entry and does not replace the one without.
    const request = { namespace: toValue(namespace), includeHistory: toValue(includeHistory) }
    return {
      key: ['billing', teamId, 'subscriptions', request.namespace, request.includeHistory],
      enabled: toValue(enabled),
      query: () => fetchSubscriptions(teamId, request),
    }
  })

/** Null for a team that has used no model yet. */
export const useBillingUsage = (enabled: Enabled = true) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    return {
      key: ['billing', teamId, 'llm-usage'],
      enabled: toValue(enabled),
      query: () => platformJsonOrNull<LlmBillingUsage>('/llm/billing-usage', forTeam(teamId)),
    }
  })

async function fetchBillingSettings(teamId: string): Promise<BillingSettings> {
  // Uses `platformJson`, not the variant that may give null, since the settings are needed. The
  // revision must consist of digits alone: `12` passes, while an empty text or `v3` is rejected.
  const settings = await platformJson<BillingSettings>('/llm/billing-settings', forTeam(teamId))
  // Without a revision no change could be saved.
  if (!/^\d+$/.test(asText(asRecord(settings).revision))) throw new Error('invalid billing settings response')
  return settings
}

export const useBillingSettings = (enabled: Enabled = true) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    return {
      key: ['billing', teamId, 'llm-settings'],
      enabled: toValue(enabled),
      query: () => fetchBillingSettings(teamId),
    }
  })

/**
 * Saves the settings, and after a failure that may still have taken effect reads them back to see
 * whether they were stored. The team comes with each call instead of from `currentTeamId`, so a
 * switch of team during the save cannot put the answer under another team's key.
 */
export function useUpdateBillingSettings() {
  const queryCache = useQueryCache()
  return useMutation({
    mutation: ({ teamId, settings }: { teamId: string; settings: BillingSettingsInput }) =>
      platformJson<BillingSettings>('/llm/billing-settings', jsonBodyForTeam('PUT', settings, teamId)).catch(
        async (failure: unknown) => {
          // A repeated change conflicts with its own first try.
          const stored = mayBeDone(failure) && (await fetchBillingSettings(teamId).catch(() => undefined))
          // The save counts as done if both sent fields match. A missing flag reads as false and a
          // missing cap as `0`, so sending false and `0` matches settings that have neither. The
          // cap is compared as text.
          const isSaved =
            stored &&
            !!stored.overage_enabled === settings.overage_enabled &&
            String(stored.overage_cap_credit_micros ?? '0') === settings.overage_cap_credit_micros
          // Throws the failure of the save, not that of the reading back, which was turned into
          // `undefined` above.
          if (!isSaved) throw failure
          return stored
        },
      ),
    // Shows the stored settings at once, before the refresh below has an answer.
    onSuccess: (stored, { teamId }) => queryCache.setQueryData(['billing', teamId, 'llm-settings'], stored),
    // Runs after a failure too, when the outcome on the server may be unknown. `void` means that
    // the mutation does not wait for the refresh.
    onSettled: (_stored, _error, { teamId }) =>
      void refreshQueries(queryCache, ['billing', teamId, 'llm-settings'], ['billing', teamId, 'llm-usage']),
  })
}

/** Absent unless the figure is a whole number, or the text of one. */
function inUnits(figure: unknown, unit: number): number | undefined {
  // `Number('')` is 0, so blank text has to become NaN first. Otherwise a missing figure would be
  // shown as zero.
  const amount = typeof figure === 'number' || trimmedText(figure) ? Number(figure) : Number.NaN
  // Refuses NaN, fractions, negative numbers and integers too large to be exact. With the unit
  // 1000, both 2500 and `"2500"` give 2.5, while -1 gives `undefined`.
  return Number.isSafeInteger(amount) && amount >= 0 ? amount / unit : undefined
}

async function fetchSandboxMetrics(teamId: string): Promise<{ metrics: SandboxMetric[] } | null> {
  // The two requests run side by side, and a failure of either fails the whole read.
  const [entitlements, { data: used }] = await Promise.all([
    platformJsonOrNull<{ effective_claims?: { claims?: Record<string, unknown> } }>(
      `/subscription/entitlements/${TAVRO_NAMESPACE}`,
      forTeam(teamId),
    ),
    getWorkspaceResourceUsage({ headers: teamHeader(teamId), throwOnError: true }),
  ])
  // Without entitlements there are no limits to compare with, so the usage is dropped as well.
  if (!entitlements) return null
  const claims = entitlements.effective_claims?.claims ?? {}
  // Usage and quota are divided by the same unit, so that they can be compared. A claim that is
  // absent leaves `quota` undefined, which is not the same as a quota of 0.
  const row = (key: SandboxMetric['key'], figure: unknown, claim: string, unit: number) => ({
    key,
    used: inUnits(figure, unit),
    quota: inUnits(claims[claim], unit),
  })
  // 1500 millicores become 1.5, and bytes become GiB. The storage figure is passed on only if
  // `storage_complete` is exactly true; otherwise `false` takes the place of the byte count.
  return {
    metrics: [
      row('cpu', used.cpu_millicores, 'max_cpu_milli', 1000),
      row('disk', used.storage_complete === true && used.storage_bytes, 'max_storage_bytes', bytesPerGiB),
      row('memory', used.memory_bytes, 'max_memory_bytes', bytesPerGiB),
    ],
  }
}

/** What the team's computers take of the plan's limits. Null for a team without entitlements. */
export const useSandboxMetrics = () =>
  useQuery(() => {
    const teamId = currentTeamId.value
    return {
      key: ['billing', teamId, 'sandbox-metrics'],
      enabled: !!teamId,
      query: () => fetchSandboxMetrics(teamId),
    }
  })

export async function fetchPlanQuota(teamId: string, signal?: AbortSignal): Promise<PlanQuota> {
  const { data } = await getWorkspaceClasses({ headers: teamHeader(teamId), signal, throwOnError: true })
  // Zero, negative numbers and anything that is not a number become `undefined`, so callers must
  // read a missing limit as no figure given. Unlike the sandbox metrics, the values keep their
  // units of millicores and bytes.
  const limit = (value: unknown) => (typeof value === 'number' && value > 0 ? value : undefined)
  return {
    cpuMillicores: limit(data.max_cpu_milli),
    memoryBytes: limit(data.max_memory_bytes),
    storageBytes: limit(data.max_storage_bytes),
  }
}

/** Whether the user may manage the team's billing. An unknown role counts as allowed: the server checks again. */
export function useCanManageBilling(teamId?: OptionalText) {
  // `useTeamStore` needs an active Pinia. Without one `store` stays undefined, and the lookup
  // below finds no role instead of throwing.
  const store = getActivePinia() && useTeamStore()
  return computed(() => {
    // A blank or missing id stands for the current team. It is read inside `computed`, so the
    // result follows a switch of team.
    const id = trimmedText(toValue(teamId)) || currentTeamId.value
    const role = normalizeTeamRole(store?.teams.find(({ team_id }) => team_id === id)?.role)
    return role === TEAM_ROLE_UNSPECIFIED || canManageTeamRole(role)
  })
}
