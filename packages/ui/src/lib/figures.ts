/** Reads figures that users type. */
const THOUSANDS = /^[1-9]\d{0,2}(?:([., '])(?:\d{2,3}\1)*\d{3})?$/

/** Replaces signs that keyboards and input methods write in different ways by plain ones. */
export const inPlainMarks = (text: string) =>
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
export function readFigure(text: string, shownAs: Intl.NumberFormat): string | undefined {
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

/** The number that such a figure stands for, which may have a minus. */
export function readNumber(text: string, shownAs: Intl.NumberFormat): number | undefined {
  const plain = inPlainMarks(text)
  const minus = /^[-−]/.test(plain) ? '-' : ''
  const figure = readFigure(plain.slice(minus.length), shownAs)
  return figure === undefined ? undefined : Number(minus + figure)
}
