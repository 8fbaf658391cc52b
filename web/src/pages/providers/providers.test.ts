import { expect, it } from 'vitest'
import { providerCatalogEntry, subscriptionForProvider } from '@/lib/model-sources'
import { isDarkMonochrome } from '@/utils/dark-icon-contrast'
import { buildModelConfig, capabilityFormFrom, reasoningFormFrom } from '@/utils/model-config'
import { normalizeProviderConfigFields } from '@/utils/provider-template'
import { suggestProviderName } from './add-provider/entries'
import { parseProviderConnectPayload } from './connect/payload'
import { pageSections } from './provider-lists'

const link = (changes: object) =>
  Buffer.from(
    JSON.stringify({
      kind: 'tavro-provider-import',
      v: 1,
      base_url: 'https://a.example',
      api_key: 'key',
      ...changes,
    }),
  ).toString('base64url')

it.each([
  ['missing', ' '],
  ['decode', btoa('[]')],
  ['decode', link({ name: 'x'.repeat(100_000) })],
  ['kind', link({ kind: 'other' })],
  ['version', link({ v: '1' })],
  ['baseUrl', link({ base_url: 'javascript:alert(1)' })],
  ['baseUrl', link({ base_url: 'https://vendor.example@elsewhere.example' })],
  ['apiKey', link({ api_key: 'key\r\nHost: elsewhere' })],
  ['clientType', link({ client_type: 'openai-codex' })],
])('refuses an import link for %s', (reason, text) => {
  expect(() => parseProviderConnectPayload(text)).toThrow(reason)
})

it.each([
  ['https://\u0430pi.example/v1/', 'https://xn--pi-6kc.example/v1'],
  ['https://elsewhere.example\\@vendor.example', 'https://elsewhere.example/@vendor.example'],
])('shows the real host of %s', (base_url, shown) => {
  expect(parseProviderConnectPayload(link({ base_url })).baseUrl).toBe(shown)
})

it('pages the cards of all sections as one sequence', () => {
  const sections = [5, 3, 37].map((length) => ({ cards: Array.from({ length }) }))
  const sizes = (page: number) => pageSections(sections, page, 20).map(({ cards }) => cards.length)
  expect([1, 2, 3].map(sizes)).toEqual([[5, 3, 12], [20], [5]])
})

it('suggests the first free name', () => {
  expect(suggestProviderName('OpenAI', [{ name: 'OpenAI ' }, { name: 'OpenAI 2' }])).toBe('OpenAI 3')
})

it('finds the vendor behind older metadata, and a subscription only at its own address', () => {
  expect(
    providerCatalogEntry({
      metadata: { preset: { source: 'constructor' }, registry: { source: 'qwen.yaml' } },
    })?.id,
  ).toBe('alibaba-cn')
  expect(subscriptionForProvider('openai-codex', 'HTTPS://chatgpt.com/backend-api/')?.id).toBe('codex')
  expect(subscriptionForProvider('openai-codex', 'https://relay.example')).toBeUndefined()
})

it('puts credentials first in a form, and time limits last', () => {
  const fields = {
    timeout_seconds: {},
    headers: {},
    model: {},
    language: {},
    base_url: {},
    token: { type: 'password' },
    api_key: {},
  }
  expect(
    normalizeProviderConfigFields({ fields })
      .map(({ key }) => key)
      .join(' '),
  ).toBe('api_key token base_url language model headers timeout_seconds')
})

it("keeps what a model's form doesn't know, and drops what is old or cleared", () => {
  const existing = {
    catalog_available: false,
    thinking_mode: 'old',
    context_window: 9,
    modalities: { input: ['smell', 'image'] },
    reasoning: { efforts: ['high', 'odd', 'low'], default: { effort: 'odd', budget: 64 } },
  }
  const forms = {
    existing,
    capabilities: capabilityFormFrom(existing),
    reasoning: reasoningFormFrom(existing),
  }
  const kept = { schema_version: 2, catalog_available: false, description: '' }
  expect(buildModelConfig({ type: 'chat', contextWindow: 0, ...forms })).toStrictEqual({
    ...kept,
    modalities: { input: ['text', 'image', 'smell'], output: ['text'] },
    reasoning: { efforts: ['low', 'high'], default: { budget: 64 } },
  })
  expect(buildModelConfig({ type: 'embedding', ...forms })).toStrictEqual(kept)
})

it.each([
  ['a black glyph', [0, 0, 0, 255, 255, 0, 0, 10], true],
  ['a red accent', [0, 0, 0, 255, 255, 0, 0, 40], false],
  ['nothing', [0, 0, 0, 0], false],
])('tells whether an icon with %s needs inverting', (_, pixels, expected) => {
  expect(isDarkMonochrome(pixels)).toBe(expected)
})
