/** What a card of the plans grid says, and whether its action can be used, in the team's situation. */
import type { BadgeVariant } from '@tavro/ui'
import {
  currencyMinorUnitDigits,
  formatMoney,
  minorToMajorAmount,
  safeHttpsUrl,
} from '@/composables/api/billing/billing-formatters'
import { billingPeriodOnlyLabel, billingPeriodSuffix } from '@/composables/api/billing/billing-periods'
import type { Int64, StorefrontCard, Subscription } from '@/composables/api/billing/billing-types'
import {
  computeCardSavingsMinor,
  type VisibleStorefrontCard,
} from '@/composables/api/billing/storefront-cards'
import {
  canCheckout,
  isFixedTermGrantSubscription,
  isPastDueCurrentCard,
  isPastDueManageableSubscription,
} from '@/composables/api/billing/subscription-rules'
import { formatDate } from '@/utils/date-time'
import { trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'
import { canFixedTermCheckout, isMarkedCurrent, isScheduledTarget, isSubscribable } from './plan-selection'

/**
 * Every field may be left out. A missing `mode` means managing, and only an explicit false in
 * `canManageBilling` takes the actions away.
 */
export interface PlanGridInput {
  /** "select" picks the plan of a team that doesn't exist yet. */
  mode?: 'manage' | 'select'
  requestedPlan?: string
  busy?: boolean
  canManageBilling?: boolean
  /** The team can upgrade and downgrade: that changes the running subscription. */
  platformManaged?: boolean
  /** The team has a recurring subscription that can neither be changed nor replaced right now. */
  planActionsBlocked?: boolean
  primarySubscriptionStatus?: string
  hasScheduledChange?: boolean
  cancelAtPeriodEnd?: boolean
  pastDueSubscription?: Subscription | null
  fixedTermSubscription?: Subscription | null
  scheduledNote?: string
}

/**
 * Translation keys for the reasons a card can't be chosen. A reason not listed here ends up as
 * "coming soon" in `ctaLabel`.
 */
const REASON_LABELS = new Map<string | undefined, string>([
  ['SUBSCRIBE_AFTER_TEAM_CREATED', 'billing.plans.subscribeAfterCreate'],
  ['FREE_TEAM_LIMIT_REACHED', 'billing.plans.freeTeamLimitReached'],
])
const IMMEDIATE = 'STOREFRONT_CHANGE_TIMING_IMMEDIATE'
const PERIOD_END = 'STOREFRONT_CHANGE_TIMING_PERIOD_END'

/**
 * Null unless the card is external and its address passes as https. A card with a `javascript:`
 * address is therefore treated as not external and gets a disabled button.
 */
export const externalUrlOf = (card: StorefrontCard) =>
  card.cta_kind === 'STOREFRONT_CTA_KIND_EXTERNAL' ? safeHttpsUrl(card.cta_url) : null

/**
 * Reduces the card and the team's situation to flags, which the label, the action and the notes
 * all read so that they agree. The modes exclude one another: past due comes before a managed paid
 * plan, and that before a fixed-term grant. With "select", none of them holds.
 */
function factsOf({ card, crossPeriodFallback }: VisibleStorefrontCard, grid: PlanGridInput) {
  const isManaging = grid.mode !== 'select'
  const isPastDueMode = isManaging && isPastDueManageableSubscription(grid.pastDueSubscription)
  const hasPaidManagedSub = isManaging && !!grid.platformManaged && !isPastDueMode
  const isFixedTermGrantMode =
    isManaging &&
    !hasPaidManagedSub &&
    !isPastDueMode &&
    isFixedTermGrantSubscription(grid.fixedTermSubscription)
  const isFree = !!card.is_default_plan
  // In past-due mode the overdue subscription decides which card is current, and not the mark on
  // the card.
  const isCurrentCard = isPastDueMode
    ? isPastDueCurrentCard(card, grid.pastDueSubscription)
    : isMarkedCurrent(card)
  const isPendingTarget = isManaging && !isPastDueMode && isScheduledTarget(card)
  const isExternal = !!externalUrlOf(card)
  const isContact = card.cta_kind === 'STOREFRONT_CTA_KIND_CONTACT'
  // Moving to the free plan is a cancellation at the period's end, while moving to another plan is
  // a scheduled change. Hence `canCancelPendingOnCard` checks a different grid flag for each, and
  // a card with only a scheduled date can't be undone.
  return {
    card,
    isManaging,
    isPastDueMode,
    hasPaidManagedSub,
    isFree,
    isCurrentCard,
    isPendingTarget,
    isExternal,
    isContact,
    isCrossPeriodUnavailable:
      crossPeriodFallback && !isCurrentCard && !isPendingTarget && !isExternal && !isContact,
    isSelectableFree: !isManaging && isFree && card.eligibility?.eligible !== false,
    canCancelPendingOnCard:
      hasPaidManagedSub && isPendingTarget && !!(isFree ? grid.cancelAtPeriodEnd : grid.hasScheduledChange),
    isPausedCurrentCard: hasPaidManagedSub && isCurrentCard && !!grid.cancelAtPeriodEnd,
    isFixedTermCurrentUpgradeCard: isFixedTermGrantMode && isCurrentCard && canFixedTermCheckout(card),
    canBuy: isManaging && canCheckout(card),
  }
}
type Facts = ReturnType<typeof factsOf>

function changePlanLabel({ change_timing }: StorefrontCard) {
  if (change_timing === IMMEDIATE) return 'billing.plans.upgrade'
  return change_timing === PERIOD_END ? 'billing.plans.downgrade' : 'billing.plans.changePlan'
}

/** The order of these rules matters. */
function ctaLabel(facts: Facts, t: Translate): string {
  const { card, isFree, isCurrentCard, isPastDueMode, hasPaidManagedSub } = facts
  // The card's own label wins over the general text, but only in the rules that use this helper.
  // State-dependent labels, such as the one for resuming, can't be overridden by the card.
  const ownOr = (key: string) => card.cta_label || t(key)
  if (facts.isCrossPeriodUnavailable)
    return billingPeriodOnlyLabel(card.period_iso8601, t) || t('billing.plans.comingSoon')
  if (facts.isSelectableFree) return ownOr('billing.plans.select')
  if (facts.isExternal || facts.isContact) return ownOr('billing.plans.contact')
  // Must precede the rule for the current card, or a plan that is about to end would read "Current
  // plan" on a button that resumes its renewal. The free card uses the same words, because undoing
  // a move to it is also a resumption.
  if (facts.isPausedCurrentCard || (facts.canCancelPendingOnCard && isFree))
    return t('billing.cancelSubscription.resumeAction')
  // Stands before the plain pending label, which is left for scheduled cards whose change can't be
  // undone here.
  if (facts.canCancelPendingOnCard) return t('billing.changePlan.cancelScheduled')
  if (facts.isPendingTarget) return t('billing.plans.pending')
  if (isPastDueMode && isCurrentCard) return t('billing.plans.restorePastDueAction')
  if (isPastDueMode && isFree) return t('billing.pastDue.cancelSubscriptionAction')
  // Also has to precede the current card's label, since the granted plan is the current one and
  // would lose its offer of automatic renewal.
  if (facts.isFixedTermCurrentUpgradeCard) return t('billing.plans.enableAutoRenew')
  if (isCurrentCard) return t('billing.plans.currentCta')
  if (hasPaidManagedSub && isFree) return t('billing.plans.downgrade')
  if (hasPaidManagedSub && isSubscribable(card)) return t(changePlanLabel(card))
  if (facts.canBuy) return ownOr('billing.plans.subscribe')
  return ownOr(REASON_LABELS.get(card.eligibility?.reason) ?? 'billing.plans.comingSoon')
}

/**
 * Decides whether the button works, apart from `busy`. Its rules run parallel to those of
 * `ctaLabel`, so a new kind of action needs a change in both.
 */
function hasAction(facts: Facts, grid: PlanGridInput): boolean {
  const { card, isFree, isCurrentCard, isExternal, canBuy } = facts
  if (facts.isCrossPeriodUnavailable) return false
  // An external link changes no subscription, so it stays usable for members without billing
  // rights and while plan changes are blocked.
  if (grid.planActionsBlocked || (facts.isManaging && grid.canManageBilling === false)) return isExternal
  if (facts.isPastDueMode) return isCurrentCard || isFree || isExternal || canBuy
  // Returns early so that a scheduled plan can't be bought a second time through `canBuy` further
  // down.
  if (facts.isPendingTarget) return facts.canCancelPendingOnCard
  if (facts.hasPaidManagedSub && (isFree || (!isCurrentCard && isSubscribable(card)))) return true
  // Contact cards aren't named here: unless another rule applies, they show their label on a
  // disabled button.
  return (
    facts.isPausedCurrentCard ||
    facts.isFixedTermCurrentUpgradeCard ||
    facts.isSelectableFree ||
    isExternal ||
    canBuy
  )
}

/** "$20" rather than "$20.00", but never a unit less than the price. */
function shortPrice(minor: Int64, currencyCode: string | undefined): string {
  const currency = trimmedText(currencyCode) || 'USD'
  // `toLocaleString` throws a RangeError for a currency that isn't three letters. A unit such as
  // "points" therefore goes through `formatMoney`, which gives "150 points" for 150.
  if (!/^[a-z]{3}$/i.test(currency)) return formatMoney(minor, currency)
  // 2000 in USD becomes 20 and shows without decimals, while 1999 keeps both digits as 19.99. The
  // upper limit follows the currency, so 30755 in KWD keeps three digits, 30.755.
  return minorToMajorAmount(minor, currency).toLocaleString(undefined, {
    style: 'currency',
    currency,
    currencyDisplay: 'narrowSymbol',
    minimumFractionDigits: 0,
    maximumFractionDigits: currencyMinorUnitDigits(currency),
  })
}

function priceLabel(card: StorefrontCard, t: Translate) {
  // Turns null into undefined. Otherwise `Number(null)`, which is 0, would present a plan without
  // a price as free.
  const minor = card.price_cents ?? undefined
  if (minor === undefined) return { price: t('billing.plans.priceCustom') }
  // The amount can arrive as a string, so it is converted before the comparison; "0" is free as
  // well.
  if (Number(minor) === 0) return { price: t('billing.planFree') }
  return {
    price: shortPrice(minor, card.currency_code),
    priceSuffix: card.price_suffix || billingPeriodSuffix(card.period_iso8601, t),
  }
}

/**
 * Picks one note per card: the scheduled change on the current card, then the start date on its
 * target, then the card's own note, and last the computed saving. Without any of these the text is
 * empty.
 */
function resolvePriceNoteMeta(facts: Facts, grid: PlanGridInput, saving: number, t: Translate) {
  const { card } = facts
  const muted = (text: string) => ({ text, tone: 'muted' as const })
  if (facts.isCurrentCard && grid.scheduledNote) return muted(grid.scheduledNote)
  if (facts.isPendingTarget)
    return muted(t('billing.plans.startsOn', { date: formatDate(card.scheduled_at) }))
  if (trimmedText(card.price_note) || saving <= 0) return muted(trimmedText(card.price_note))
  const text = t('billing.plans.saveAmount', { amount: shortPrice(saving, card.currency_code) })
  return { text, tone: 'savings' as const }
}

function changeNote(
  { card, hasPaidManagedSub, isCrossPeriodUnavailable, isPendingTarget, isCurrentCard }: Facts,
  t: Translate,
): string {
  if (
    !hasPaidManagedSub ||
    isCrossPeriodUnavailable ||
    isPendingTarget ||
    isCurrentCard ||
    !isSubscribable(card)
  )
    return ''
  // An immediate change needs no date. One at the period's end is announced only if its date can
  // be shown, and any other timing gives an empty note.
  if (card.change_timing === IMMEDIATE) return t('billing.plans.changeImmediate')
  const date = card.change_timing === PERIOD_END ? formatDate(card.change_effective_at) : ''
  return date && t('billing.plans.changeAtPeriodEnd', { date })
}

/** Why no plan can be chosen, if the subscription's status says so. */
export function blockedStatus(status: string | undefined, t: Translate) {
  const isSuspended = status === 'SUBSCRIPTION_STATUS_SUSPENDED'
  if (isSuspended) return { isSuspended, label: t('billing.subStatus.suspended') }
  const isProvisioning = status === 'SUBSCRIPTION_STATUS_PROVISIONING'
  return { isSuspended, label: isProvisioning ? t('billing.subStatus.provisioning') : '' }
}

function currentBadge(facts: Facts, grid: PlanGridInput, t: Translate): [string, BadgeVariant] {
  if (facts.isPastDueMode) return [t('billing.plans.currentPastDue'), 'warning']
  // The status replaces the usual "current" text only while plan actions are blocked. Suspended
  // gives a destructive badge, provisioning a secondary one.
  const blocked = blockedStatus(grid.planActionsBlocked ? grid.primarySubscriptionStatus : undefined, t)
  return [blocked.label || t('billing.plans.current'), blocked.isSuspended ? 'destructive' : 'secondary']
}

/** Each visible card with the inputs of its `plan-card`. */
export function describePlanCards(
  storefront: { cards: StorefrontCard[]; entries: VisibleStorefrontCard[]; requested?: StorefrontCard },
  grid: PlanGridInput,
  t: Translate,
) {
  const { cards, entries, requested } = storefront
  // The notes of all cards are worked out first, because whether a single card keeps room for a
  // note depends on the others.
  const described = entries.map((entry) => {
    const facts = factsOf(entry, grid)
    // A card shown only as a fallback from another period can't be bought in this view, so it
    // advertises no saving.
    const saving = entry.crossPeriodFallback ? 0 : computeCardSavingsMinor(cards, entry.card)
    return { facts, note: resolvePriceNoteMeta(facts, grid, saving, t), change: changeNote(facts, t) }
  })
  // If one card has a note, the others get an empty string instead of undefined and keep a blank
  // line, so the rows line up. If none has one, the line goes away everywhere.
  const reservePriceNote = described.some(({ note }) => note.text)
  const reserveChangeNote = described.some(({ change }) => change)

  return described.map(({ facts, note, change }) => {
    const { card } = facts
    const [currentLabel, currentBadgeVariant] = currentBadge(facts, grid, t)
    const ctaRestorePastDue = facts.isPastDueMode && facts.isCurrentCard
    // A requested card takes the highlight from the recommended one. It is compared by identity,
    // so `requested` must be the same object as in `entries`; an equal copy would highlight
    // nothing.
    const look = {
      name: card.name ?? '',
      tagline: card.tagline,
      ...priceLabel(card, t),
      priceNote: reservePriceNote ? note.text : undefined,
      priceNoteTone: note.tone,
      features: card.features?.filter(({ text }) => text),
      highlighted: requested ? card === requested : !!card.highlighted && !facts.isCrossPeriodUnavailable,
      highlightLabel: t(card === requested ? 'billing.plans.selected' : 'billing.plans.recommended'),
      current: facts.isCurrentCard,
      currentLabel,
      currentBadgeVariant,
      pending: facts.isPendingTarget,
      pendingLabel: t('billing.plans.pending'),
      ctaLabel: ctaLabel(facts, t),
      ctaVariant: ctaRestorePastDue || facts.isFixedTermCurrentUpgradeCard ? ('primary' as const) : undefined,
      ctaDisabled: !!grid.busy || !hasAction(facts, grid),
      ctaRestorePastDue,
      ctaResumeRenewal: facts.isPausedCurrentCard,
      ctaEnableAutoRenew: facts.isFixedTermCurrentUpgradeCard,
      ctaNote: reserveChangeNote ? change : undefined,
    }
    return { card, look }
  })
}
