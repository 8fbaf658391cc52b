/** Servers and providers spell a brand in many ways; here it gets one key and one name. */
const CANONICAL_BRAND_NAMES = {
  airwallex: 'Airwallex',
  stripe: 'Stripe',
  wechat: 'WeChat Pay',
  visa: 'Visa',
  mastercard: 'Mastercard',
  amex: 'American Express',
  unionpay: 'UnionPay',
  jcb: 'JCB',
  discover: 'Discover',
  diners: 'Diners Club',
  apple_pay: 'Apple Pay',
  google_pay: 'Google Pay',
}

export type PaymentBrandKey = keyof typeof CANONICAL_BRAND_NAMES
type RawBrand = string | null | undefined

const OTHER_SPELLINGS: Record<PaymentBrandKey, string[]> = {
  airwallex: [],
  stripe: ['link', 'stripe_link'],
  wechat: ['wechat_pay', 'wechatpay'],
  visa: [],
  mastercard: ['master_card'],
  amex: ['american_express'],
  unionpay: ['union_pay', 'chinaunionpay', 'china_unionpay', 'china_union_pay', 'cup'],
  jcb: [],
  discover: [],
  diners: ['diners_club'],
  apple_pay: ['applepay'],
  google_pay: ['googlepay'],
}

const BRAND_ALIASES = new Map(
  Object.entries(OTHER_SPELLINGS).flatMap(([key, others]) =>
    [key, ...others].map((token) => [token, key as PaymentBrandKey]),
  ),
)

const RAW_BRAND_NAME_OVERRIDES = new Map([
  ['link', 'Stripe Link'],
  ['stripe_link', 'Stripe Link'],
  ['paypal', 'PayPal'],
  ['cashapp', 'Cash App'],
  ['cash_app', 'Cash App'],
])

export const normalizeRawToken = (raw: RawBrand) =>
  (raw ?? '')
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_')

export const normalizePaymentBrandKey = (raw: RawBrand): PaymentBrandKey | '' =>
  BRAND_ALIASES.get(normalizeRawToken(raw)) ?? ''

export function resolveKnownBrandDisplayName(raw: RawBrand): string {
  const key = normalizePaymentBrandKey(raw)
  return RAW_BRAND_NAME_OVERRIDES.get(normalizeRawToken(raw)) ?? (key && CANONICAL_BRAND_NAMES[key])
}
