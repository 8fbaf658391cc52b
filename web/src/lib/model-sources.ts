/** Ties a provider to its vendor in the public model catalog. */
import type { Provider } from '@tavro/sdk'
import { isManagedOAuthClientType } from '@/constants/client-types'
import { MODEL_SOURCES, type ModelSource, TEMPLATE_SOURCES } from '@/constants/model-sources'
import { asText, trimmedText } from '@/utils/records'

const LOGO_FOLDER = `https://${import.meta.env.VITE_MODEL_CATALOG_HOST || 'models.dev'}/logos/`

type Known = Partial<Provider>

const byId = new Map(MODEL_SOURCES.map((row) => [row.id, row]))
const bySource = new Map(MODEL_SOURCES.map((row) => [row.source, row]))

export const findModelSource = (id: string | undefined) => byId.get(id ?? '')
const findModelSourceBySource = (source: string | undefined) => bySource.get(source ?? '')
/** Finds a vendor by the key of a preset or template, or by its own id. */
export const findModelSourceForKey = (key: string) => findModelSource(TEMPLATE_SOURCES.get(key) ?? key)

export const groupModelSources = (rows: readonly ModelSource[]) => ({
  subscriptions: rows.filter((row) => row.subscription),
  others: rows.filter((row) => !row.subscription),
})

const normalizedBaseUrl = (url: unknown) => trimmedText(url).replace(/\/+$/, '').toLowerCase()

export function subscriptionForProvider(clientType: string | undefined, baseUrl: unknown) {
  const row = MODEL_SOURCES.find((each) => each.subscription && each.client_type === clientType)
  const address = normalizedBaseUrl(baseUrl)
  return !row?.base_url || !address || address === normalizedBaseUrl(row.base_url) ? row : undefined
}

export const modelSourceLogo = (row: ModelSource) =>
  `${LOGO_FOLDER}${encodeURIComponent(row.logo ?? row.source ?? row.id)}.svg`

export function modelSourceLogoForKey(key: string) {
  const row = findModelSourceForKey(key)
  return row && modelSourceLogo(row)
}

const catalogLogoKey = (icon = '') =>
  icon.startsWith(LOGO_FOLDER) ? /^([^/]+)\.svg$/.exec(icon.slice(LOGO_FOLDER.length))?.[1] : undefined

export function isMonochromeLogo(icon: string | undefined): boolean {
  // No source's key has a character that would be escaped.
  const key = catalogLogoKey(icon)
  return key !== undefined && !findModelSourceBySource(key)?.colored_logo
}

export function modelSourceNeedsApiKey({ client_type, base_url }: ModelSource): boolean {
  if (isManagedOAuthClientType(client_type)) return false
  return !URL.canParse(base_url) || !['localhost', '127.0.0.1'].includes(new URL(base_url).hostname)
}

export const providerSourceMetadata = ({ id, source }: ModelSource) => ({
  catalog: id,
  ...(source && { source }),
})

export const providerDraftFromSource = (row: ModelSource): Provider => ({
  name: row.name,
  client_type: row.client_type,
  icon: modelSourceLogo(row),
  enable: false,
  config: row.base_url ? { base_url: row.base_url } : {},
  metadata: providerSourceMetadata(row),
})

export function providerCatalogEntry({ metadata }: Known) {
  const ofFile = (file: unknown) => findModelSource(TEMPLATE_SOURCES.get(asText(file).replace(/\.yaml$/, '')))
  return (
    findModelSource(metadata?.catalog) ??
    findModelSourceBySource(metadata?.source) ??
    ofFile(metadata?.preset?.source) ??
    ofFile(metadata?.registry?.source)
  )
}

export const providerSource = (provider: Known) =>
  asText(provider.metadata?.source) || providerCatalogEntry(provider)?.source

export const providerGalleryEntry = (provider: Known) =>
  providerCatalogEntry(provider) ?? subscriptionForProvider(provider.client_type, provider.config?.base_url)

export function providerLogo(provider: Known) {
  if (provider.managed && provider.icon === 'tavro') return 'tavro'
  const row = providerGalleryEntry(provider)
  if (row) return modelSourceLogo(row)
  return catalogLogoKey(provider.icon) ? provider.icon : undefined
}

/** The key under which the vendor's logo may be built in. */
export function providerVendor(provider: Known) {
  const row = providerGalleryEntry(provider)
  return row?.id === 'codex' ? row.logo : row?.id
}

/** The address for a client type: some types come with theirs, or have none. */
export function baseUrlForClientType(clientType: string, baseUrl: string): string {
  if (clientType === 'github-copilot') return ''
  return clientType === 'openai-codex' ? baseUrl || findModelSource('codex')!.base_url : baseUrl
}
