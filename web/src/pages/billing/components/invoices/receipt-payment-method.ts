/** Names what a receipt was paid with. The payment provider's own name never appears. */
import {
  normalizePaymentBrandKey,
  normalizeRawToken,
  resolveKnownBrandDisplayName,
} from '@/components/payment/payment-brands'
import type { InvoiceReceipt } from '@/composables/api/billing/invoice-types'
import { trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'

/**
 * Keys that must not be printed as a card brand: no brand at all, payment providers, and wallets,
 * which are named separately below.
 */
const NOT_CARD_BRANDS = ['', 'airwallex', 'stripe', 'wechat', 'apple_pay', 'google_pay']

/**
 * Accepts the type with or without its prefix and in any case:
 * 'payment_instrument_type_google_pay' becomes 'GOOGLE_PAY'.
 */
const normalizeReceiptInstrumentType = (type: string | undefined) =>
  trimmedText(type)
    .toUpperCase()
    .replace(/^PAYMENT_INSTRUMENT_TYPE_/, '')

function resolveReceiptCardBrandName(brand: string | undefined): string {
  const key = normalizePaymentBrandKey(brand)
  if (NOT_CARD_BRANDS.includes(key)) return ''
  // Keeps the short form 'Amex', so 'american express' prints as that.
  return key === 'amex' ? 'Amex' : resolveKnownBrandDisplayName(key)
}

/** The name of a wallet that holds the card. */
function resolveReceiptWrapperWalletName(type: string, token: string): string {
  if (type === 'APPLE_PAY' || token === 'apple_pay' || token === 'applepay') return 'Apple Pay'
  if (type === 'GOOGLE_PAY' || token === 'google_pay' || token === 'googlepay') return 'Google Pay'
  return token === 'link' || token === 'stripe_link' ? 'Link' : ''
}

/** The name of a wallet that pays by itself. */
function resolveStandaloneWalletLabel(receipt: InvoiceReceipt, type: string, t: Translate): string {
  // The wallet may be named in any of these fields, so all four are tried.
  const words = [receipt.wallet_type, receipt.instrument_brand, receipt.method, receipt.provider_type]
  const isWechat =
    type === 'WECHAT_PAY' ||
    type === 'WECHAT_AGREEMENT' ||
    words.some((word) => normalizePaymentBrandKey(word) === 'wechat')
  return isWechat ? t('billing.pay.methodWechatPay') : ''
}

/**
 * Names a self-paying wallet first, then a card inside a wallet, then the card alone. Brand
 * 'visa', digits '4242' and wallet 'apple-pay' give 'Visa - 4242' and then 'Apple Pay (Visa -
 * 4242)'.
 */
export function resolveReceiptPaymentMethodDisplay(receipt: InvoiceReceipt | undefined, t: Translate) {
  const cardWord = t('billing.paymentMethods.cardFallback')
  if (!receipt) return cardWord
  const type = normalizeReceiptInstrumentType(receipt.instrument_type)
  const standalone = resolveStandaloneWalletLabel(receipt, type, t)
  // Returning here leaves out card digits that the receipt may also carry.
  if (standalone) return standalone

  const brand = resolveReceiptCardBrandName(receipt.instrument_brand)
  const last4 = trimmedText(receipt.instrument_last4)
  // Digits without a usable brand still need a word before them, as in 'Card - 1'. With neither,
  // this is empty and the generic word is used at the end.
  const card = last4 ? `${brand || cardWord} - ${last4}` : brand
  const wallet = resolveReceiptWrapperWalletName(type, normalizeRawToken(receipt.wallet_type))
  if (wallet) return card ? `${wallet} (${card})` : wallet
  return card || cardWord
}
