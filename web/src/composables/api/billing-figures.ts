/**
 * Amounts that people type. They are written in the form of the system's language, like all amounts of the page, and
 * read in the same one: "1.500" is fifteen hundred where the page writes "12,50", and one and a half elsewhere.
 */
import {
  creditMicrosToInput,
  currencyMinorUnitDigits,
  majorToMinorUnits,
  minorToMajorAmount,
} from './billing-formatters'
import type { Int64 } from './billing-types'

const THOUSANDS = /^[1-9]\d{0,2}(?:([., '])(?:\d{2,3}\1)*\d{3})?$/

/** Keeps what a keyboard or an input method writes differently from the page from making a difference. */
const inPlainMarks = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replace(/\s/g, ' ')
    .replace(/[’‘ʼ`٬]/g, "'")
    .replaceAll('。', '.')
    .replaceAll('、', ',')

/**
 * Plain decimal text, "1234.56", of a figure in any usual form; undefined when it is none. A single mark with three
 * digits behind it can mean two things: then it is what the given format makes of it.
 */
function readFigure(text: string, shownAs: Intl.NumberFormat): string | undefined {
  const signsOf = (figure: number, type: string) =>
    shownAs.formatToParts(figure).flatMap((part) => (part.type === type ? [...part.value] : []))
  const ownDigits = signsOf(9876543210, 'integer').reverse()
  const plain = inPlainMarks(text).replace(/\p{Nd}/gu, (digit) =>
    ownDigits.includes(digit) ? String(ownDigits.indexOf(digit)) : digit,
  )
  const point = /[.,٫](?=\d*$)/.exec(plain)?.[0]
  const isFraction =
    !!point &&
    plain.split(point).length === 2 &&
    (signsOf(0.5, 'decimal').includes(point) || !THOUSANDS.test(plain))
  const [whole = '', ...fraction] = isFraction ? plain.split(point) : [plain]
  if (!/\d/.test(plain) || !(/^\d*$/.test(whole) || THOUSANDS.test(whole))) return undefined
  return [whole.replace(/\D/g, ''), ...fraction].join('.')
}

function moneyFormat(currency: string, locale?: string, currencyDisplay = 'narrowSymbol') {
  const digits = currencyMinorUnitDigits(currency)
  const fraction = { minimumFractionDigits: digits, maximumFractionDigits: digits }
  if (!/^[a-z]{3}$/i.test(currency)) return new Intl.NumberFormat(locale, fraction)
  return new Intl.NumberFormat(locale, {
    ...fraction,
    style: 'currency',
    currency,
    currencyDisplay: currencyDisplay as 'narrowSymbol',
  })
}

export const writeMoney = (minorUnits: Int64, currency: string, locale?: string) =>
  moneyFormat(currency, locale).format(minorToMajorAmount(minorUnits, currency))

/** In minor units. Undefined also for an amount that is finer than the currency, or too large to be exact. */
export function readMoney(text: string, currency: string, locale?: string): number | undefined {
  const figure = ['name', 'code', 'symbol', 'narrowSymbol'].reduce((rest, display) => {
    const parts = moneyFormat(currency, locale, display).formatToParts(1)
    return rest.replace(inPlainMarks(parts.find(({ type }) => type === 'currency')?.value ?? ''), '')
  }, inPlainMarks(text))
  const major = readFigure(figure.trim(), moneyFormat(currency, locale))
  const fraction = major?.split('.')[1]?.replace(/0+$/, '') ?? ''
  if (!major || fraction.length > currencyMinorUnitDigits(currency)) return undefined
  const minor = majorToMinorUnits(Number(major), currency)
  return Number.isSafeInteger(minor) ? minor : undefined
}

const creditFormat = (locale?: string) =>
  new Intl.NumberFormat(locale, { maximumFractionDigits: 6, useGrouping: false })

export const writeCredits = (micros: Int64, locale?: string) =>
  creditFormat(locale).format(creditMicrosToInput(micros) as `${number}`)

/** In the form that `creditInputToMicros` checks. Empty when it is no figure. */
export const readCredits = (text: string, locale?: string) => readFigure(text, creditFormat(locale)) ?? ''
