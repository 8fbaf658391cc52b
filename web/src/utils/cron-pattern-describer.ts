/** Words any pattern, less well than our own sentences. Large: import it on demand. */
import cronstrue from 'cronstrue'
import 'cronstrue/locales/ja.js'
import 'cronstrue/locales/zh_CN.js'

/** The describer writes both languages with the blanks and commas of English. */
const WIDE = '[\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}、，]'
const tidy = (text: string, comma: string) =>
  text
    .replace('次において実施', '')
    .replace(/, ?/g, comma)
    .replace(new RegExp(`(?<=${WIDE}) +(?=${WIDE})`, 'gu'), '')
    .replace(/在(?=\d)/, '在 ')
    .trim()

export function describeAny(pattern: string, language: string): string {
  const options = { use24HourTimeFormat: true, verbose: false }
  if (language.startsWith('zh'))
    return tidy(cronstrue.toString(pattern, { ...options, locale: 'zh_CN' }), '，')
  if (language.startsWith('ja')) return tidy(cronstrue.toString(pattern, { ...options, locale: 'ja' }), '、')
  return cronstrue.toString(pattern, options)
}
