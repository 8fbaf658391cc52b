/** The speech, transcription and video vendors that a team can set up, with their forms and models. */
import type { ProviderMeta, ProviderTemplate } from '@tavro/sdk'
import { stableId } from '../../seed/sections'

/**
 * MediaDomain is derived from this list, so a new domain also demands an entry in MODEL_FIELDS
 * before the code type-checks.
 */
export const MEDIA_DOMAINS = ['speech', 'transcription', 'video'] as const
export type MediaDomain = (typeof MEDIA_DOMAINS)[number]

/**
 * Goes by the ending, hyphen included: "openai-transcription" gives transcription, while
 * "openai-responses" or a missing type falls back to llm.
 */
export const domainOf = (clientType = ''): MediaDomain | 'llm' =>
  MEDIA_DOMAINS.find((domain) => clientType.endsWith(`-${domain}`)) ?? 'llm'

/**
 * The same field objects are shared by the templates that have a form, so changing one in place
 * would change it for all of them.
 */
const API_KEY = { key: 'api_key', type: 'secret', title: 'API Key', required: true, order: 1 }
const BASE_URL = { key: 'base_url', type: 'string', title: 'Base URL', required: true, order: 2 }

/**
 * Fields depend on the domain, not on the vendor: metaOf gives each model of a domain the same
 * list.
 */
const MODEL_FIELDS: Record<MediaDomain, object[]> = {
  speech: [
    { key: 'voice', type: 'enum', title: 'Voice', enum: ['low', 'middle', 'high'], order: 1 },
    {
      key: 'speed',
      type: 'number',
      title: 'Speed',
      description: '1 is the usual pace.',
      example: 1,
      order: 2,
    },
    { key: 'format', type: 'enum', title: 'Format', enum: ['wav'], advanced: true, order: 3 },
    { key: 'normalize', type: 'bool', title: 'Even out loudness', advanced: true, order: 4 },
  ],
  transcription: [
    { key: 'language', type: 'string', title: 'Language', example: 'en', order: 1 },
    { key: 'prompt', type: 'string', title: 'Words to expect', advanced: true, order: 2 },
  ],
  video: [],
}

/**
 * An empty baseUrl means a vendor without a form, which testConnection passes without looking at a
 * key. The driver's ending decides the domain.
 */
type Row = [driver: string, name: string, icon: string, baseUrl: string, models: Record<string, string>]

/**
 * Order matters: templates are listed in row order, and the first model of a row becomes its
 * default_model in metaOf, such as tts-1 for openai-speech.
 */
const ROWS: Row[] = [
  ['edge-speech', 'Microsoft Edge', 'microsoft', '', { 'edge-read-aloud': 'Read Aloud' }],
  [
    'openai-speech',
    'OpenAI Speech',
    'openai',
    'https://api.openai.com/v1',
    { 'tts-1': 'TTS', 'tts-1-hd': 'TTS HD' },
  ],
  [
    'elevenlabs-speech',
    'ElevenLabs Speech',
    'elevenlabs',
    'https://api.elevenlabs.io',
    { eleven_multilingual_v2: 'Multilingual v2' },
  ],
  ['deepgram-speech', 'Deepgram Speech', 'deepgram', 'https://api.deepgram.com', { 'aura-2': 'Aura 2' }],
  [
    'openai-transcription',
    'OpenAI Transcription',
    'openai',
    'https://api.openai.com/v1',
    { 'whisper-1': 'Whisper' },
  ],
  [
    'deepgram-transcription',
    'Deepgram Transcription',
    'deepgram',
    'https://api.deepgram.com',
    { 'nova-3': 'Nova 3' },
  ],
  ['openrouter-video', 'OpenRouter', 'openrouter', 'https://openrouter.ai/api', { 'veo-3': 'Veo 3' }],
  [
    'volcengine-video',
    'Volcengine',
    'volcengine-color',
    'https://ark.cn-beijing.volces.com/api/v3',
    { 'seedance-pro': 'Seedance Pro', 'seedance-lite': 'Seedance Lite' },
  ],
]

/**
 * Built once, when the module loads, and shared by all teams, so callers copy what they want to
 * change, as northwindCatalog does with default_config. The source is the driver plus ".yaml",
 * except that edge-speech becomes "edge.yaml".
 */
export const templates = ROWS.map(([driver, name, icon, base_url, models]) => {
  const domain = domainOf(driver)
  return {
    id: stableId(`template ${driver}`),
    key: driver,
    name,
    driver,
    icon,
    source: `${driver.replace(/^edge-speech$/, 'edge')}.yaml`,
    domain,
    config_schema: { fields: base_url ? [API_KEY, BASE_URL] : [] },
    default_config: base_url ? { base_url } : {},
    models: Object.entries(models).map(([model_id, label]) => ({ model_id, name: label, type: domain })),
  } satisfies ProviderTemplate
})

/**
 * Answers undefined for drivers without a row, such as the chat type "openai-responses";
 * testConnection then goes on to check address and key.
 */
export const templateOfDriver = (driver: string | undefined) =>
  templates.find((each) => each.driver === driver)

export const metaOf = (domain: MediaDomain): ProviderMeta[] =>
  templates
    .filter((template) => template.domain === domain)
    .map(({ driver, name, config_schema, models }) => ({
      provider: driver,
      display_name: name,
      config_schema,
      models: models.map(({ model_id }) => ({
        id: model_id,
        config_schema: { fields: MODEL_FIELDS[domain] },
      })),
      default_model: models[0]?.model_id,
    }))
