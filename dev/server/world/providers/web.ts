/** The backends of the bots' web search and web fetch. */
import type { ProviderMeta, SearchProvider } from '@tavro/sdk'
import { slice, type State } from '../../core/state'
import { stableId } from '../../seed/sections'
import { NORTHWIND } from '../teams'

export type WebKind = 'search' | 'fetch'
export type StoredWebProvider = SearchProvider & { id: string }

/**
 * Holds no key of its own: the web forms are objects in which the property name is the setting's
 * key, unlike the arrays of the media templates.
 */
const secret = (title: string) => ({ type: 'secret', title, required: true })
const api_key = secret('API Key')
const timeout_seconds = { type: 'number', title: 'Timeout (seconds)', example: 15 }

/**
 * Without fields the form is empty, which suits backends that need no settings, such as native.
 */
const meta = (provider: string, display_name: string, fields: object = {}): ProviderMeta => ({
  provider,
  display_name,
  config_schema: { fields },
})
const keyed = (provider: string, name: string) => meta(provider, name, { api_key, timeout_seconds })

/**
 * Secret fields here use names that SECRET_KEYS lists, such as secret_id and api_token; a secret
 * under another name would not be covered by withMaskedSecrets.
 */
export const WEB_META: Record<WebKind, ProviderMeta[]> = {
  search: [
    meta('tavro', 'Tavro Search'),
    keyed('brave', 'Brave'),
    keyed('bing', 'Bing'),
    meta('google', 'Google', { api_key, cx: { title: 'Search engine ID', required: true }, timeout_seconds }),
    keyed('tavily', 'Tavily'),
    meta('sogou', 'Sogou', { secret_id: secret('Secret ID'), secret_key: secret('Secret Key') }),
    keyed('serper', 'Serper'),
    meta('searxng', 'SearXNG', {
      base_url: { title: 'Base URL', required: true, example: 'https://search.example/search' },
      safesearch: { title: 'Safe search', enum: ['off', 'moderate', 'strict'], example: 'moderate' },
      headers: { type: 'object', title: 'Headers', description: 'Sent with every search.' },
      timeout_seconds,
    }),
    keyed('jina', 'Jina'),
    keyed('exa', 'Exa'),
    keyed('bocha', 'Bocha'),
    meta('duckduckgo', 'DuckDuckGo', { timeout_seconds }),
    keyed('yandex', 'Yandex'),
    keyed('deepseek', 'DeepSeek'),
  ],
  fetch: [
    meta('native', 'Native'),
    meta('tavro', 'Tavro Fetch'),
    keyed('jina', 'Jina Reader'),
    meta('cloudflare_markdown', 'Cloudflare Markdown', {
      account_id: { title: 'Account ID', required: true },
      api_token: secret('API Token'),
      timeout_seconds,
    }),
  ],
}

/**
 * The kind is part of the id because tavro and jina occur under both search and fetch, and would
 * otherwise share one id.
 */
const stored = (kind: WebKind, provider: string, name: string, config = {}): StoredWebProvider => ({
  id: stableId(`${kind} provider ${provider}`),
  name,
  provider,
  enable: true,
  config,
})

/**
 * Makes new lists on each call, so the Brave entry pushed for one team below doesn't appear for
 * the others.
 */
const starting = () => ({
  search: [stored('search', 'tavro', 'Tavro Search')],
  fetch: [stored('fetch', 'native', 'Native')],
})

const webProviders = slice('web-providers', () => {
  const northwind = starting()
  northwind.search.push(stored('search', 'brave', 'Brave', { api_key: 'made-up-for-the-stand-in-c21e' }))
  return new Map([[NORTHWIND, northwind]])
})

/**
 * A team that isn't in the map yet gets the starting pair, stored before it is returned. Callers
 * receive the stored lists themselves, so a push or an edit remains visible to the next call.
 */
export function webProvidersOf(state: State, teamId: string): Record<WebKind, StoredWebProvider[]> {
  const own = webProviders(state).get(teamId) ?? starting()
  webProviders(state).set(teamId, own)
  return own
}
