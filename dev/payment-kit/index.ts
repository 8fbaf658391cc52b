/**
 * Stands in for the payment providers' kits, which only the providers can serve. `vite.config.ts` puts it in place of
 * `provider-kits.ts` in builds for the stand-in server; a packaged application never contains it. Even then it works
 * only with a server on this computer, which is decided by the address that the user has set, never by a server's
 * answer.
 */
import type { AirwallexEvent, AirwallexKit, StripeKit } from '@/components/payment/kit-types'
import { getPublicOrigin } from '@/lib/api-client'
import { jsonBody, platformJson } from '@/lib/platform-api'
import * as providerKits from '../../web/src/components/payment/provider-kits'

const isOnThisComputer = () => ['localhost', '127.0.0.1'].includes(new URL(getPublicOrigin()).hostname)

const FIELD =
  'height:2.25rem;padding:0 .75rem;border:1px solid var(--border);border-radius:.5rem;font-size:.875rem'

/** A card field that hands its number to the stand-in's provider. */
function cardForm(secret: string) {
  const root = document.createElement('div')
  root.style.cssText = 'display:grid;gap:.5rem;font-size:.8125rem'
  root.innerHTML = `<label style="display:grid;gap:.25rem">Card number
    <input autocomplete="off" value="4242 4242 4242 4242" style="${FIELD}"></label>
    <p style="color:var(--muted-foreground)">A stand-in: no money moves. A number ending in 9995 is declined.</p>`
  return {
    root,
    mount: (container: HTMLElement) => container.append(root),
    unmount: () => root.remove(),
    /** Resolves to the decline code, or to nothing when the card was taken. */
    async confirm() {
      const request = jsonBody('POST', { secret, card: root.querySelector('input')?.value })
      const answer = await platformJson<{ decline_code?: string }>('/stand-in-provider/confirm', request, {
        unscoped: true,
      })
      return answer.decline_code
    },
  }
}

function stripeKit(): StripeKit {
  let form: ReturnType<typeof cardForm>
  async function confirm() {
    const decline_code = await form.confirm()
    return decline_code ? { error: { code: 'card_declined', decline_code } } : {}
  }
  return {
    elements({ clientSecret }) {
      form = cardForm(clientSecret)
      return {
        create: () => ({
          ...form,
          on: (event, handler) => event === 'ready' && setTimeout(() => handler({})),
        }),
        submit: () => Promise.resolve({}),
      }
    },
    confirmPayment: confirm,
    confirmSetup: confirm,
  }
}

const airwallexKit: AirwallexKit = {
  init: () =>
    Promise.resolve({
      payments: {
        redirectToCheckout({ client_secret: secret, successUrl: success_url }) {
          location.assign(
            `${getPublicOrigin()}/stand-in-provider/pay?${new URLSearchParams({ secret, success_url })}`,
          )
        },
      },
    }),
  createElement(_type, { client_secret }) {
    const form = cardForm(client_secret)
    const handlers = new Map<string, (event: AirwallexEvent) => void>()
    const button = form.root.appendChild(document.createElement('button'))
    button.textContent = 'Pay'
    button.style.cssText = FIELD
    button.addEventListener('click', () => {
      handlers.get('clickConfirmButton')?.({})
      form.confirm().then(
        (code) => handlers.get(code ? 'error' : 'success')?.({ detail: { error: { code } } }),
        () => handlers.get('error')?.({}),
      )
    })
    setTimeout(() => handlers.get('ready')?.({}))
    return Promise.resolve({ ...form, on: (event, handler) => handlers.set(event, handler) })
  },
}

export const loadStripe: typeof providerKits.loadStripe = async (publishableKey) =>
  isOnThisComputer() ? stripeKit() : providerKits.loadStripe(publishableKey)

export const loadAirwallex: typeof providerKits.loadAirwallex = async () =>
  isOnThisComputer() ? airwallexKit : providerKits.loadAirwallex()
