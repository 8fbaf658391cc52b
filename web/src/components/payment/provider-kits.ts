/**
 * The only door to the payment providers' kits; each is fetched from its provider when first needed. Import it as
 * `@/components/payment/provider-kits`: builds for the stand-in server put their own kit at that name.
 */
import type { AirwallexKit, StripeKit } from './kit-types'

export async function loadStripe(publishableKey: string): Promise<StripeKit | null> {
  const loader = await import('@stripe/stripe-js/pure')
  return (await loader.loadStripe(publishableKey)) as StripeKit | null
}

export const loadAirwallex = async () => (await import('@airwallex/components-sdk')) as AirwallexKit
