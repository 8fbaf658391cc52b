/** The wire protocols that a provider can speak. Pickers list them in this order. */
import { oneOf } from '@/utils/one-of'

/**
 * One row of the table below in named form. `value` is the identifier that the checks and filters
 * compare; the other two are display texts.
 */
export interface ClientTypeMeta {
  value: string
  label: string
  hint: string
}

/**
 * The end of a value decides where its row shows up: `-speech`, `-transcription` or `-video` keeps
 * it out of the language model lists, and any other ending puts it in. Both lists keep the row
 * order.
 */
const ROWS: [value: string, label: string, hint: string][] = [
  ['opencode-go', 'OpenCode Go', 'OpenCode Go (per-model API routing)'],
  ['openai-responses', 'OpenAI Responses', 'Responses API (streaming, built-in tools)'],
  ['openai-completions', 'OpenAI Completions', 'Chat Completions API (widely compatible)'],
  ['openai-codex', 'OpenAI Codex', 'Codex API (OAuth, coding-optimized)'],
  ['github-copilot', 'GitHub Copilot', 'Device OAuth with GitHub account'],
  ['anthropic-messages', 'Anthropic Messages', 'Messages API (Claude models)'],
  ['google-generative-ai', 'Google Generative AI', 'Gemini API'],
  ['edge-speech', 'Edge Speech', 'Microsoft Edge Read Aloud TTS'],
  ['openai-speech', 'OpenAI Speech', 'OpenAI /audio/speech compatible TTS'],
  ['openai-transcription', 'OpenAI Transcription', 'OpenAI audio transcription'],
  ['openrouter-speech', 'OpenRouter Speech', 'OpenRouter audio modality TTS'],
  ['openrouter-transcription', 'OpenRouter Transcription', 'OpenRouter transcription models'],
  ['elevenlabs-speech', 'ElevenLabs Speech', 'ElevenLabs text-to-speech'],
  ['elevenlabs-transcription', 'ElevenLabs Transcription', 'ElevenLabs speech-to-text'],
  ['deepgram-speech', 'Deepgram Speech', 'Deepgram TTS'],
  ['deepgram-transcription', 'Deepgram Transcription', 'Deepgram speech-to-text'],
  ['minimax-speech', 'MiniMax Speech', 'MiniMax TTS'],
  ['volcengine-speech', 'Volcengine Speech', 'Volcengine SAMI TTS'],
  ['alibabacloud-speech', 'Alibaba Cloud Speech', 'DashScope CosyVoice TTS'],
  ['microsoft-speech', 'Microsoft Speech', 'Azure Cognitive Services TTS'],
  ['google-speech', 'Google Speech', 'Gemini speech transcription'],
  ['google-transcription', 'Google Transcription', 'Gemini speech transcription'],
  ['openrouter-video', 'OpenRouter Video', 'OpenRouter video generation'],
  ['modelark-video', 'ModelArk Video', 'BytePlus ModelArk video generation'],
  ['volcengine-video', 'Volcengine Video', 'Volcengine Ark video generation'],
]
const CLIENT_TYPES = ROWS.map(([value, label, hint]): ClientTypeMeta => ({ value, label, hint }))

/**
 * Looks a type up by its value. The type promises an entry for every string, but a value without a
 * row gives undefined at run time.
 */
export const CLIENT_TYPE_META: Record<string, ClientTypeMeta> = Object.fromEntries(
  CLIENT_TYPES.map((meta) => [meta.value, meta]),
)

/** These sign in with a device code instead of an API key. */
export const MANAGED_OAUTH_CLIENT_TYPES = ['openai-codex', 'github-copilot'] as const
/**
 * Only these get suggested compatibilities. `opencode-go` is a language model type too, but is not
 * among them.
 */
export const AGENT_PROTOCOL_CLIENT_TYPES = [
  'openai-responses',
  'openai-completions',
  'anthropic-messages',
  'google-generative-ai',
] as const

/**
 * Shares its list with the check below, so a type added there changes both answers, and
 * `importsModelsOnCreate` too.
 */
export const isManagedOAuthClientType = oneOf(MANAGED_OAUTH_CLIENT_TYPES)
/** The server keeps the model list of such a provider. */
export const isManagedModelCatalogClientType = oneOf(MANAGED_OAUTH_CLIENT_TYPES)
const isAgentProtocol = oneOf(AGENT_PROTOCOL_CLIENT_TYPES)

/**
 * Of the 25 rows, 18 end in one of the three suffixes, which leaves 7.
 */
export const LLM_CLIENT_TYPE_LIST = CLIENT_TYPES.filter(
  ({ value }) => !/-(speech|transcription|video)$/.test(value),
)
/**
 * The 7 without the two that sign in with a device code: 5 remain.
 */
export const MANUAL_LLM_CLIENT_TYPE_LIST = LLM_CLIENT_TYPE_LIST.filter(
  ({ value }) => !isManagedOAuthClientType(value),
)

/** A provider that signs in can list its models only afterwards. */
export const importsModelsOnCreate = (clientType: unknown) => !isManagedOAuthClientType(clientType)

/**
 * A starting suggestion by protocol: `openai-responses` gives both entries, `openai-codex` an
 * empty list. Each call builds a new array, so a caller may change its own.
 */
export const suggestedModelCompatibilities = (clientType: unknown): string[] =>
  isAgentProtocol(clientType) ? ['tool-call', 'reasoning'] : []
