import { slice, type State } from '../core/state'
import { daysAgo, NORTHWIND, type Team } from './teams'

export interface Plan {
  /** Also the plan's id. */
  code: string
  name: string
  tagline: string
  features: string[]
  monthlyCents: number
  /** What a period includes for models. */
  credits: number
}

/** The ladder of plans, from the free one up. */
export const PLANS: readonly Plan[] = [
  {
    code: 'free',
    name: 'Free',
    tagline: 'Try a bot on real work',
    features: ['3 seats', '4 cores and 8 GB for computers'],
    monthlyCents: 0,
    credits: 200,
  },
  {
    code: 'go',
    name: 'Go',
    tagline: 'For a team that works with bots every day',
    features: ['10 seats', '16 cores and 32 GB for computers'],
    monthlyCents: 2000,
    credits: 2000,
  },
  {
    code: 'pro',
    name: 'Pro',
    tagline: 'For many bots and long runs',
    features: ['50 seats', '64 cores and 128 GB for computers'],
    monthlyCents: 10_000,
    credits: 12_000,
  },
]

export interface BillingAccount {
  /** The plan that the team pays for while it is not on the free one. */
  paidPlan: string
  periodStart: string
  periodEnd: string
  /** What each model has used in this period. */
  usage: { model: string; inputTokens: number; outputTokens: number; micros: number }[]
}

const accounts = slice('billing-accounts', () => {
  const northwind: BillingAccount = {
    paidPlan: 'go',
    periodStart: daysAgo(12),
    periodEnd: daysAgo(-18),
    usage: [
      { model: 'Large', inputTokens: 9_412_000, outputTokens: 688_300, micros: 611_420_000 },
      { model: 'Small', inputTokens: 14_050_500, outputTokens: 1_204_900, micros: 104_830_000 },
    ],
  }
  return new Map([[NORTHWIND, northwind]])
})

export function billingOf(state: State, team: Team): BillingAccount {
  const account = accounts(state).get(team.id) ?? {
    paidPlan: 'go',
    periodStart: daysAgo(0),
    periodEnd: daysAgo(-30),
    usage: [],
  }
  accounts(state).set(team.id, account)
  return account
}

export function planOf(state: State, team: Team): Plan {
  const code = team.freePlan ? 'free' : billingOf(state, team).paidPlan
  return PLANS.find((plan) => plan.code === code) ?? PLANS[0]!
}
