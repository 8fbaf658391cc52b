/** The plans on offer, and the channels through which they can be paid. */

export type Currency = 'USD' | 'JPY' | 'KWD'
export const INTERVALS = ['P1M', 'P1Y'] as const
export type Interval = (typeof INTERVALS)[number]

export interface Plan {
  /** The plan's code, which is also its id. */
  code: string
  name: string
  tagline: string
  features: string[]
  /** The price of a month, in minor units. */
  monthly: Record<Currency, number>
  /** The credits for models that a month includes. */
  credits: number
  claims: ReturnType<typeof claims>
}

const GIB = 1024 ** 3

const claims = (seats: number, cores: number, diskGib: number) => ({
  'team.max_seats': seats,
  max_cpu_milli: cores * 1000,
  max_memory_bytes: cores * 2 * GIB,
  max_storage_bytes: diskGib * GIB,
})

export const FREE_PLAN: Plan = {
  code: 'free',
  name: 'Free',
  tagline: 'Try a bot on real work',
  features: ['3 seats', '4 cores and 8 GB for computers'],
  monthly: { USD: 0, JPY: 0, KWD: 0 },
  credits: 200,
  claims: claims(3, 4, 40),
}

/** The ladder of plans, from the free one up. */
export const PLANS: readonly Plan[] = [
  FREE_PLAN,
  {
    code: 'go',
    name: 'Go',
    tagline: 'For a team that works with bots every day',
    features: ['10 seats', '16 cores and 32 GB for computers'],
    monthly: { USD: 2000, JPY: 2980, KWD: 6125 },
    credits: 2000,
    claims: claims(10, 16, 200),
  },
  {
    code: 'pro',
    name: 'Pro',
    tagline: 'For many bots and long runs',
    features: ['50 seats', '64 cores and 128 GB for computers'],
    monthly: { USD: 10_000, JPY: 14_800, KWD: 30_755 },
    credits: 12_000,
    claims: claims(50, 64, 1000),
  },
]

export const planByCode = (code: string | undefined) => PLANS.find((plan) => plan.code === code) ?? FREE_PLAN

/** A year costs ten months. */
export const priceOf = (plan: Plan, interval: Interval, currency: Currency) =>
  plan.monthly[currency] * (interval === 'P1Y' ? 10 : 1)

export const PERIOD_DAYS: Record<Interval, number> = { P1M: 30, P1Y: 365 }

export interface Promotion {
  code: string
  name: string
  basisPoints: number
  /** How many renewals after the first payment it still covers. */
  renewals: number
}

export const PROMOTIONS: readonly Promotion[] = [
  { code: 'HARBOUR25', name: 'Harbour launch', basisPoints: 2500, renewals: 2 },
  { code: 'FIRSTMONTH', name: 'First period free', basisPoints: 10_000, renewals: 0 },
]

export interface Channel {
  code: string
  type: string
  name: string
  /** Whether the provider's page opens in place of the application's. */
  isHosted: boolean
  /** The least and the most that it takes, in minor units. */
  range: Record<Currency, [number, number]>
}

const WIDE_RANGE: Channel['range'] = { USD: [100, 500_000], JPY: [100, 750_000], KWD: [500, 1_500_000] }

export const CHANNELS: readonly Channel[] = [
  { code: 'stripe', type: 'stripe', name: 'Stripe', isHosted: false, range: WIDE_RANGE },
  { code: 'airwallex', type: 'airwallex', name: 'Airwallex', isHosted: false, range: WIDE_RANGE },
  {
    code: 'airwallex-hosted',
    type: 'airwallex',
    name: 'Airwallex payment page',
    isHosted: true,

    range: { USD: [1000, 100_000], JPY: [1000, 150_000], KWD: [3000, 300_000] },
  },
]

/** Decline codes, keyed by a card's last four digits. Every other card pays. */
export const DECLINED_CARDS: Record<string, string> = {
  '0002': 'card_declined',
  '9995': 'insufficient_funds',
  '0069': 'expired_card',
}
/** Once saved, this card needs a verification by the user at every charge. */
export const VERIFIED_CARD = '3155'
/** This card can be saved, and is declined whenever it is charged afterwards. */
export const EMPTY_CARD = '0341'

type Offer = { plan: string; interval: Interval }

/** A higher plan, or the same for longer, begins at once. Every other change waits for the period's end. */
export function isUpgrade(from: Offer, to: Offer): boolean {
  const rank = ({ plan, interval }: Offer) =>
    PLANS.indexOf(planByCode(plan)) * 2 + INTERVALS.indexOf(interval)
  return rank(to) > rank(from)
}
