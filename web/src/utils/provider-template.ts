/** Reads the forms and templates by which the server describes a kind of provider. */
import type { Provider, ProviderTemplate } from '@tavro/sdk'
import { asRecord, asText, finiteNumber, isRecord, type OpenRecord } from './records'

/**
 * The position in this list is the rank that `rankOf` gives, from 0 for `account_id` to 5 for
 * `secret_key`, so inserting a name moves those after it.
 */
const CREDENTIAL_FIELD_PRIORITY = ['account_id', 'api_key', 'api_token', 'cx', 'secret_id', 'secret_key']
const REGULAR_OPTION_PRIORITY = ['search_type', 'language', 'safesearch', 'categories']

export type ProviderConfigField = ReturnType<typeof normalizeField>

const isSecret = (raw: OpenRecord) => raw.secret === true || raw.type === 'secret' || raw.type === 'password'

/**
 * A constraint record from the schema replaces the built-in one as a whole: an empty record on a
 * `_seconds` field leaves it without the minimum of 1. `type` is the type that `normalizeField`
 * has settled on, not the raw one.
 */
function constraintOf(
  key: string,
  type: string,
  raw: unknown,
): { min?: number; max?: number; step?: number } | undefined {
  if (isRecord(raw))
    return { min: finiteNumber(raw.min), max: finiteNumber(raw.max), step: finiteNumber(raw.step) }
  return type === 'number' && key.endsWith('_seconds') ? { min: 1 } : undefined
}

function normalizeField(key: string, raw: OpenRecord, fallbackOrder: number) {
  const choices: string[] = Array.isArray(raw.enum) ? raw.enum.filter((each) => typeof each === 'string') : []
  // Secrecy is checked before the choices, so a secret with an `enum` stays a secret. Only a
  // string turns into an enum; a number with choices keeps its type.
  let type = asText(raw.type) || 'string'
  if (isSecret(raw)) type = 'secret'
  else if (type === 'string' && choices.length > 0) type = 'enum'
  return {
    key,
    type,
    title: asText(raw.title) || key,
    description: asText(raw.description),
    required: raw.required === true,
    secret: isSecret(raw),
    advanced: raw.advanced === true,
    example: raw.example,
    enum: choices,
    order: finiteNumber(raw.order) ?? fallbackOrder,
    constraint: constraintOf(key, type, raw.constraint),
  }
}

/**
 * Sorts fields that come without an order, lowest first: known credentials 0 to 5, other secrets
 * 6, then `base_url`, the regular options from 200 to 203, unknown fields at 300, and headers and
 * durations last. The first match decides, so a secret whose key ends in `_seconds` still ranks 6.
 */
function rankOf(key: string, raw: OpenRecord): number {
  if (CREDENTIAL_FIELD_PRIORITY.includes(key)) return CREDENTIAL_FIELD_PRIORITY.indexOf(key)
  if (isSecret(raw)) return CREDENTIAL_FIELD_PRIORITY.length
  if (key === 'base_url') return 100
  if (key === 'headers') return 800
  if (key.endsWith('_seconds')) return 900
  return REGULAR_OPTION_PRIORITY.includes(key) ? 200 + REGULAR_OPTION_PRIORITY.indexOf(key) : 300
}

/**
 * A listed field without an order of its own has `listOrder`, or else its position. With 0, such fields come first, as
 * they are listed.
 */
export function normalizeProviderConfigFields(schema: unknown, listOrder?: number): ProviderConfigField[] {
  const { fields } = asRecord(schema)
  if (Array.isArray(fields)) {
    // Listed fields carry their key inside, and those without one are dropped. The sort is stable,
    // so fields of equal order stay as listed.
    return fields
      .map((raw, position) => normalizeField(asText(asRecord(raw).key), asRecord(raw), listOrder ?? position))
      .filter(({ key }) => key)
      .sort((a, b) => a.order - b.order)
  }
  // In a record the property name is the key. An order from the server is compared on the same
  // scale as the ranks: a field with order 150 lands between `base_url` (100) and `search_type`
  // (200). Equal orders are settled by key.
  return Object.entries(asRecord(fields))
    .map(([key, raw]) => normalizeField(key, asRecord(raw), rankOf(key, asRecord(raw))))
    .sort((a, b) => a.order - b.order || a.key.localeCompare(b.key))
}

export const templateConfigFields = (template?: ProviderTemplate) =>
  normalizeProviderConfigFields(template?.config_schema)
/**
 * The copy is one level deep: a field of the draft can be set without touching the template, but
 * inner records are shared with it.
 */
export const templateDefaultConfig = (template?: ProviderTemplate) => ({
  ...asRecord(template?.default_config),
})

/**
 * An example serves as the default of an optional field. Examples of secret or required fields are
 * left out, so that a sample key is never taken for a real one; `false` and 0 count as examples.
 */
export const providerConfigDefaults = (schema: unknown): OpenRecord =>
  Object.fromEntries(
    normalizeProviderConfigFields(schema)
      .filter(({ secret, required, example }) => !secret && !required && example !== undefined)
      .map(({ key, example }) => [key, example]),
  )

export const providerDraftFromTemplate = (template: ProviderTemplate): Provider => ({
  provider_template_id: template.id,
  name: template.name ?? template.key ?? '',
  client_type: template.driver ?? '',
  icon: template.icon,
  enable: false,
  config: templateDefaultConfig(template),
  metadata: { ...template.metadata },
})

export const isTemplateConfigured = (template: ProviderTemplate) =>
  template.configured === true || template.metadata?.configured === true

/**
 * Drops null, undefined and the empty text. `??` lets 0 and `false` through, which are real
 * settings.
 */
export const sanitizeConfig = (config: OpenRecord): OpenRecord =>
  Object.fromEntries(Object.entries(config).filter(([, value]) => (value ?? '') !== ''))

/** Hides a key but for its end, unless the server has masked that too. */
export const maskApiKey = (key: string) => `••••${/.[^*•]{4}$/.exec(key)?.[0].slice(1) ?? ''}`
