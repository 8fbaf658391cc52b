/** What the card of a failed reply says and offers. */
import { joinSentences } from '@/i18n/join-sentences'
import { apiErrorCorrelation, parseTavroError } from '@/lib/api-error'
import { asRecord, isRecord, trimmedText } from '@/utils/records'
import { isRelayRefusalCode, relayRefusalAction, relayRefusalResetsAt } from './relay-refusal'

/**
 * Maps a code to the last part of its title's translation key. Several codes may share a title, as
 * both timeouts do.
 */
const CODE_TITLE_KEYS = new Map([
  ['relay_refusal.included_quota_exhausted', 'quota'],
  ['relay_refusal.overage_cap_reached', 'overageCap'],
  ['relay_refusal.wallet_balance_insufficient', 'walletInsufficient'],
  ['relay_refusal.rate_limited', 'rateLimited'],
  ['relay_refusal.account_suspended', 'accountSuspended'],
  ['agent.provider_quota_exhausted', 'providerQuota'],
  ['agent.response_timeout', 'timeout'],
  ['agent.tool_timeout', 'timeout'],
  ['agent.provider_unreachable', 'unreachable'],
  ['agent.provider_overloaded', 'overloaded'],
  ['agent.provider_rate_limited', 'overloaded'],
  ['agent.provider_auth_failed', 'auth'],
  ['agent.provider_permission_denied', 'auth'],
  ['agent.provider_request_rejected', 'rejected'],
  ['agent.response_interrupted', 'interrupted'],
  ['agent.empty_response', 'emptyResponse'],
  ['external_runtime.auth_required', 'agentAuth'],
])
/**
 * Matches by prefix, so any code that starts with "agent_credential." or "agent_authorization."
 * gets the `agentAuth` title.
 */
const AGENT_AUTH_CODE = /^agent_(?:credential|authorization)\./

/** Failures that users can mend in the settings of their own provider. */
const BYOK_PROVIDER_CODES = new Set([
  'agent.provider_auth_failed',
  'agent.provider_permission_denied',
  'agent.provider_quota_exhausted',
  'agent.provider_request_rejected',
])

interface ErrorCardInput {
  message: string
  /** An error block, or any failure of a call. */
  error: unknown
  /**
   * Undefined when it isn't known. The upstream text may then still show, but the card doesn't
   * call the failure fixable by the user, which takes an explicit false.
   */
  managedModel: boolean | undefined
  /** The user's role in the team. */
  role: unknown
  locale: string
  t: (key: string, parameters?: Record<string, unknown>) => string
}

/**
 * Reads the code and arguments from the error itself first and falls back to the parsed form, so
 * blocks and failed calls take the same path. The code then drives the title, the relay action and
 * the time of the reset.
 */
export function errorCard({ message, error, managedModel, role, locale, t }: ErrorCardInput) {
  const own = asRecord(error)
  const parsed = parseTavroError(error)
  const code = trimmedText(own.code) || (parsed?.code ?? '')
  const args = isRecord(own.args) ? own.args : asRecord(parsed?.args)
  const relay = isRelayRefusalCode(code) ? relayRefusalAction(code, role) : undefined
  // A relay refusal whose action is anything but `support` counts as a billing matter, and the
  // card then offers no details, even if there are ids.
  const isBillingWarning = !!relay && relay.kind !== 'support'
  // What the platform's own provider says is not meant for the platform's customers.
  const upstream = relay || managedModel ? '' : trimmedText(args.upstream)
  // An exact match comes before the prefix test. For example, "agent.tool_timeout" gives
  // `timeout`, "agent_credential." with any ending gives `agentAuth`, and an empty code gives
  // `default`.
  const titleKey = CODE_TITLE_KEYS.get(code) ?? (AGENT_AUTH_CODE.test(code) ? 'agentAuth' : 'default')
  const time = relayRefusalResetsAt(code, args, locale)
  const { requestId, traceId } = apiErrorCorrelation(error)
  // Ids that are absent leave no line. The request id stands first, so `correlation` shows the
  // trace id only when there is no request id.
  const idLines = [
    requestId && `${t('common.requestId')}: ${requestId}`,
    traceId && `${t('common.traceId')}: ${traceId}`,
  ].filter(Boolean)

  // The report is built from the already filtered upstream text, so what is withheld from the card
  // doesn't slip into the report either. It keeps the ids even when `hasDetails` is false.
  return {
    title: t(`chat.errorActions.titles.${titleKey}`),
    description: joinSentences(
      message,
      time && t('relayRefusal.resetsAt', { time }),
      relay?.kind === 'contact-admin' && t('relayRefusal.contactAdmin'),
    ),
    relay,
    isBillingWarning,
    isProviderFixable: !relay && managedModel === false && BYOK_PROVIDER_CODES.has(code),
    upstream,
    correlation: idLines[0] ?? '',
    hasDetails: !isBillingWarning && (upstream !== '' || idLines.length > 0),
    report: [message, upstream, ...idLines].filter(Boolean).join('\n'),
  }
}
