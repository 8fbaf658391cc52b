import { readdirSync, readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { localeLoaders } from '../catalogs'
import type { MessageCatalog } from './join-namespaces'

type Texts = Record<string, string>

function leaves(catalog: MessageCatalog, path = ''): Texts {
  const found: Texts = {}
  for (const [name, value] of Object.entries(catalog)) {
    if (typeof value === 'string') found[path + name] = value
    else Object.assign(found, leaves(value, `${path}${name}.`))
  }
  return found
}

const catalogs = Object.entries(localeLoaders).map(async ([language, load]): Promise<[string, Texts]> => [
  language,
  leaves((await load()).default),
])
const [[, english], ...languages] = (await Promise.all(catalogs)) as [[string, Texts], ...[string, Texts][]]

/** The keys whose texts break a rule, with the text: an empty list reads best when a test fails. */
const breaking = (texts: Texts, rule: (text: string, key: string) => boolean) =>
  Object.entries(texts).filter(([key, text]) => !rule(text, key))

const placeholders = (text: string) => [...new Set(text.match(/\{\w+\}|\{'@'\}/g))].sort().join(' ')
const lines = (text: string) => text.split('\n').length
const isPlural = (text: string) => text.includes(' | ')
/** Their wording changes with the count in every language; elsewhere a measure word serves all counts. */
const PLURAL_EVERYWHERE = /^billing\.period(Suffix|Name)\./

it('has every text that the code names', () => {
  // An address, an action of the server, and two headings that lie in a group of their own.
  const OTHER_WORDS = ['models.dev', 'chat.trigger', 'voice.speak', 'voice.listen']
  const start = String.raw`(?:['\`]|\s(?!v-)[\w-]+=")` // a quote, or a plain attribute like `keypath="`
  const namespaces = new Set(Object.keys(english).map((key) => key.split('.')[0]))
  const namespace = String.raw`(?:${[...namespaces].join('|')}|(?<=\bt\(.)\w+)`
  const name = String.raw`(${namespace}(?:\.(?!json\b)[\w-]+)+)`
  const end = String.raw`(?:\.?['"\`]|\.\$\{)` // of a text, or of the group in which the code looks for one
  const quoted = new RegExp(start + name + end, 'g')

  const names = ['web/src', 'src/renderer']
    .flatMap((folder) => readdirSync(folder, { recursive: true }).map((path) => `${folder}/${String(path)}`))
    .filter((path) => /(?<!\.test)\.(ts|vue)$/.test(path))
    .flatMap((path) => [...readFileSync(path, 'utf8').matchAll(quoted)].map((match) => match[1]!))
  const isGroup = (prefix: string) => Object.keys(english).some((key) => key.startsWith(`${prefix}.`))
  expect(names).toContain('billing.inviteCode.nextRenewalDiscount')
  expect(
    names.filter((found) => !(found in english) && !isGroup(found) && !OTHER_WORDS.includes(found)),
  ).toEqual([])
})

it.each(languages)('%s has the same texts to fill in as English', (_language, texts) => {
  expect(Object.keys(texts).sort()).toEqual(Object.keys(english).sort())
  expect(breaking(texts, (text, key) => placeholders(text) === placeholders(english[key]!))).toEqual([])
  expect(breaking(texts, (text, key) => lines(text) === lines(english[key]!))).toEqual([])
  expect(
    breaking(
      texts,
      (text, key) => isPlural(text) === (isPlural(english[key]!) && PLURAL_EVERYWHERE.test(key)),
    ),
  ).toEqual([])
})

it('has a singular for each English count that can be one', () => {
  const SEVERAL_ONLY = ['chat.lifecycle.loadOlder', 'chat.lifecycle.turnCount', 'chat.tools.fileCount']
  const isCount = (text: string) => /\{(count|n)\} [a-z ]*[a-z]{2}s\b(?<!\bas)|\(s\)/.test(text)
  const missing = breaking(english, (text) => isPlural(text) || !isCount(text))
  expect(missing.map(([key]) => key)).toEqual(SEVERAL_ONLY)
})

it.each([['en', english] as [string, Texts], ...languages])(
  '%s holds nothing that the message format would take for syntax',
  (_language, texts) => {
    const withoutSyntax = (text: string) => text.replace(/\{\w+\}|\{'@'\}| \| /g, '')
    expect(breaking(texts, (text) => text !== '' && !/[{}@|]/.test(withoutSyntax(text)))).toEqual([])
  },
)

it.each(languages)('%s is set as its readers expect', (language, texts) => {
  const fullWidth = /[\uff10-\uff19\uff21-\uff3a\uff41-\uff5a\uff66-\uff9f\u3000]/
  expect(breaking(texts, (text) => !fullWidth.test(text))).toEqual([])
  expect(breaking(texts, (text) => !/\d %/.test(text))).toEqual([])
  if (language === 'zh') {
    expect(
      breaking(texts, (text) => !/\p{Script=Han}[A-Za-z0-9]|[A-Za-z0-9]\p{Script=Han}/u.test(text)),
    ).toEqual([])
    expect(breaking(texts, (text) => !/\p{Script=Han}\?/u.test(text))).toEqual([])
  }
})

it.each(languages)('%s leaves no sentence in English', (_language, texts) => {
  // Sample commands and addresses stay as they are.
  const isSentence = (text: string) => /[a-z]+ [a-z]+ [a-z]+/i.test(text.replace(/\{\w+\}/g, ''))
  expect(
    breaking(
      texts,
      (text, key) =>
        !isSentence(english[key]!) || /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text),
    ),
  ).toEqual([])
})
