/** Plays the vendors: nothing leaves this computer. Words in a key or an address choose how a vendor answers. */
import type { CatalogModel, ProviderTestResult } from '@tavro/sdk'
import { Failure } from '../../core/failure'
import { slice, type State } from '../../core/state'
import type { StoredProvider } from '../models'
import { templateOfDriver } from './templates'

export interface DeviceSignIn {
  userCode: string
  expiresAt: number
  /** "approved" on the vendor's page, "connected" once the client has asked. */
  stage: 'waiting' | 'approved' | 'connected'
}

/** Keyed by provider id. */
export const deviceSignIns = slice('provider-sign-ins', () => new Map<string, DeviceSignIn>())

export const signsInByDevice = ({ client_type = '' }: StoredProvider) =>
  ['openai-codex', 'github-copilot'].includes(client_type)

const refusal = (upstream: string) => ({
  status: 'auth_error',
  reachable: true,
  code: 'agent.provider_auth_failed',
  args: { upstream },
})

/** A key with "wrong" in it is refused; an address with "down" can't be reached, one with "unlisted" lists no models. */
export function testConnection(state: State, provider: StoredProvider): ProviderTestResult {
  const passed = { status: 'ok', reachable: true, latency_ms: 180 + provider.name.length * 7 }
  if (signsInByDevice(provider)) {
    return deviceSignIns(state).get(provider.id)?.stage === 'connected'
      ? passed
      : refusal('401: not signed in')
  }
  if (templateOfDriver(provider.client_type)?.config_schema.fields.length === 0) return passed
  const { base_url = '', api_key = '' } = provider.config ?? {}
  if (!URL.canParse(base_url) || base_url.includes('down')) {
    return { status: 'error', reachable: false, args: { upstream: `no answer from "${base_url}"` } }
  }
  const isLocal = ['localhost', '127.0.0.1'].includes(new URL(base_url).hostname)
  if (api_key.includes('wrong') || (!api_key && !isLocal)) return refusal('401: this API key is not valid')
  return base_url.includes('unlisted') ? { status: 'unverified', reachable: true } : passed
}

/** Fails if the vendor can't be reached. For calls that have no test result to answer with. */
export function reachVendor(state: State, provider: StoredProvider) {
  const { status, code, args } = testConnection(state, provider)
  if (status !== 'ok') throw new Failure(502, code ?? 'http.bad_gateway', args, 'dependency')
}

const NAMED_MODELS = new Map([
  ['openai', ['gpt-4.1', 'o4-mini', 'gpt-4.1-mini', 'gpt-4o']],
  ['anthropic', ['claude-opus-4-1', 'claude-sonnet-4-5', 'claude-haiku-4-5']],
  ['google', ['gemini-2.5-pro', 'gemini-2.5-flash']],
  ['deepseek', ['deepseek-reasoner', 'deepseek-chat']],
  ['openrouter', Array.from({ length: 60 }, (_, index) => `router/model-${index + 1}`)],
])

/** The models of a vendor, of which the first one reasons. */
export function vendorModels(vendor: string): CatalogModel[] {
  const ids = NAMED_MODELS.get(vendor) ?? ['large', 'medium', 'small'].map((size) => `${vendor}-${size}`)
  return ids.map((model_id, index) => ({
    model_id,
    type: 'chat',
    config: {
      schema_version: 2,
      modalities: { input: ['text', 'image'], output: ['text'] },
      tool_call: true,
      context_window: 128_000,
      ...(index === 0 && { reasoning: { efforts: ['low', 'medium', 'high'], toggle: true } }),
    },
  }))
}
