/** A team's buyer details, and the printable document of one invoice. */
import { useMutation, useQueryCache } from '@pinia/colada'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { getCurrentTeamId } from '@/lib/api-client'
import { forTeam, jsonBodyForTeam, platformJson, platformJsonOrNull } from '@/lib/platform-api'
import { useQuery } from '@/lib/query'
import { refreshQueries } from '@/lib/refresh-queries'
import type {
  BillingProfile,
  BillingProfileAnswer,
  BuyerInfoUpdate,
  InvoiceDocument,
} from './billing/invoice-types'

const PROFILE_PATH = '/finance/billing-profile'
/**
 * The number is encoded because a slash in it would otherwise split the path: `A/1` becomes
 * `A%2F1`.
 */
const invoicePath = (invoiceNo: string) => `/finance/invoices/${encodeURIComponent(invoiceNo)}`

const profileKey = (teamId: string) => ['billing', teamId, 'billing-profile']
/**
 * Trimmed and in upper case, so that ` inv-7 ` and `INV-7` share one entry. The request itself
 * keeps the case it was given.
 */
const documentKey = (teamId: string, invoiceNo: string) => [
  'billing',
  teamId,
  'invoice-document',
  invoiceNo.trim().toUpperCase(),
]
/**
 * Serves the reads only: a blank id stands for the current team. Writes have to name their team.
 */
const teamOrCurrent = (teamId: MaybeRefOrGetter<string>) => toValue(teamId).trim() || getCurrentTeamId()

/**
 * Throws before any request is sent if the team is missing, so the mutation fails instead of
 * writing for whichever team is current.
 */
function teamWrite(teamId: string, method: string, body: object): RequestInit {
  if (!teamId) throw new Error('SUBSCRIPTION_UNAUTHENTICATED')
  return jsonBodyForTeam(method, body, teamId)
}

/**
 * A null answer becomes an object with a null `profile`, so callers can look at `profile` without
 * first testing the answer.
 */
export const fetchBillingProfile = async (teamId: string): Promise<BillingProfileAnswer> =>
  (await platformJsonOrNull<BillingProfileAnswer>(PROFILE_PATH, forTeam(teamId))) ?? {
    profile: null,
    team_display_name: '',
  }

export const useBillingProfile = (
  enabled: MaybeRefOrGetter<boolean> = true,
  teamId: MaybeRefOrGetter<string> = '',
) =>
  useQuery(() => {
    const team = teamOrCurrent(teamId)
    return {
      key: profileKey(team),
      enabled: !!team && toValue(enabled),
      query: () => fetchBillingProfile(team),
    }
  })

export function useUpdateBillingProfile() {
  const cache = useQueryCache()
  return useMutation({
    mutation: ({ teamId, input }: { teamId: string; input: BillingProfile }) =>
      platformJson<BillingProfileAnswer>(PROFILE_PATH, teamWrite(teamId, 'PUT', input)),
    // The server's answer goes into the cache under the team of the call, and is then read anew
    // without the mutation waiting for it.
    onSuccess: (answer, { teamId }) => cache.setQueryData(profileKey(teamId), answer),
    onSettled: (_answer, _error, { teamId }) => void refreshQueries(cache, profileKey(teamId)),
  })
}

export const useInvoiceDocument = (
  invoiceNo: MaybeRefOrGetter<string>,
  teamId: MaybeRefOrGetter<string>,
  enabled: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery(() => {
    const team = teamOrCurrent(teamId)
    // Trimmed before the test below, so a number of blanks alone keeps the query disabled.
    const number = toValue(invoiceNo).trim()
    return {
      key: documentKey(team, number),
      enabled: !!number && !!team && toValue(enabled),
      query: () => platformJson<InvoiceDocument>(`${invoicePath(number)}/document`, forTeam(team)),
    }
  })

export function useUpdateInvoiceBuyerInfo() {
  const cache = useQueryCache()
  return useMutation({
    mutation: ({ teamId, invoiceNo, input }: { teamId: string; invoiceNo: string; input: BuyerInfoUpdate }) =>
      platformJson(`${invoicePath(invoiceNo)}/buyer-info`, teamWrite(teamId, 'PATCH', input)),
    // The answer is not put into the cache. After success and failure alike, the document and the
    // team's invoices are read anew. That second key stops before the page and size, which
    // `useInvoices` adds to its own keys.
    onSettled(_answer, _error, { teamId, invoiceNo, input }) {
      void refreshQueries(cache, documentKey(teamId, invoiceNo), ['billing', teamId, 'invoices'])
      // The buyer details of the team can only have changed if this invoice's were also to be
      // saved as the default.
      if (input.save_as_workspace_default) void refreshQueries(cache, profileKey(teamId))
    },
  })
}
