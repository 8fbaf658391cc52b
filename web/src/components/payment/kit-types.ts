/** The little that the application uses of the payment providers' browser kits. */
export interface KitElement {
  mount(container: HTMLElement): unknown
  unmount?(): unknown
  destroy?(): unknown
}

export type StripeError = { code?: string; decline_code?: string }

export interface StripeElements {
  create(type: 'payment'): KitElement & {
    on(event: 'ready' | 'loaderror', handler: (event: { error?: StripeError }) => void): unknown
  }
  submit(): Promise<{ error?: StripeError }>
}

type StripeConfirmation = {
  elements: StripeElements
  confirmParams: { return_url: string }
  redirect: 'if_required'
}
export type StripeResult = {
  error?: StripeError
  paymentIntent?: { id?: string }
  setupIntent?: { id?: string }
}

export interface StripeKit {
  elements(options: { clientSecret: string }): StripeElements
  confirmPayment(options: StripeConfirmation): Promise<StripeResult>
  confirmSetup(options: StripeConfirmation): Promise<StripeResult>
}

export interface AirwallexOptions {
  mode: 'payment' | 'recurring'
  client_secret: string
  currency: string
  intent_id?: string
  customer_id?: string
  country_code?: string
  payment_consent?: { next_triggered_by: 'merchant'; merchant_trigger_reason: 'scheduled' }
  autoCapture?: boolean
}

export type AirwallexPageOptions = AirwallexOptions & { env: string; successUrl: string; submitType?: string }
export type AirwallexEvent = {
  detail?: { intent?: { id?: string }; consent?: { id?: string }; error?: { code?: string } }
}
export type AirwallexDropIn = KitElement & {
  on(
    event: 'ready' | 'clickConfirmButton' | 'success' | 'cancel' | 'error',
    handler: (event: AirwallexEvent) => void,
  ): unknown
}

export interface AirwallexKit {
  init(options: {
    env: 'demo' | 'prod'
    locale: 'en' | 'zh' | 'ja'
    enabledElements: ['payments']
  }): Promise<{ payments?: { redirectToCheckout?(options: AirwallexPageOptions): unknown } } | undefined>
  createElement(type: 'dropIn', options: AirwallexOptions): Promise<AirwallexDropIn | null | undefined>
}
