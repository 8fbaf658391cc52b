/** Converts between a language-model provider and its form. */
import type { Provider, ProviderInput } from '@tavro/sdk'
import { baseUrlForClientType } from '@/lib/model-sources'
import { trimPasted } from '@/utils/pasted-text'

export const hasPromptCache = (clientType: string) => clientType === 'anthropic-messages'
const normalizeCacheTtl = (ttl: string | undefined): string => (ttl === '1h' || ttl === 'off' ? ttl : '5m')

/** The form's values, without the API key, which never comes back into the form. */
export function valuesOf({ name, client_type, config }: Provider) {
  const clientType = client_type || 'openai-completions'
  return {
    name,
    client_type: clientType,
    base_url: baseUrlForClientType(clientType, config?.base_url ?? ''),
    prompt_cache_ttl: normalizeCacheTtl(config?.prompt_cache_ttl),
  }
}

export function payloadOf(
  values: ReturnType<typeof valuesOf>,
  provider: Provider,
  apiKey = '',
): ProviderInput {
  const common = { name: values.name.trim(), client_type: values.client_type }
  if (values.client_type === 'github-copilot')
    return { ...common, config: {}, metadata: { ...provider.metadata, oauth_client_id: undefined } }
  const config = {
    base_url: trimPasted(values.base_url) || undefined,
    api_key: trimPasted(apiKey) || undefined,
    prompt_cache_ttl: hasPromptCache(values.client_type) ? values.prompt_cache_ttl : undefined,
  }
  return { ...common, config }
}
