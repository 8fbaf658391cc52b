/**
 * The form of the General tab: the bot's settings, and two fields of the bot's own record. A new field also needs its
 * schema in `openapi/bot-settings.json`, a row in one of the cards with its texts in `bots.json`, the words by which
 * people find it in `detail/tab-search.ts`, and a first value in `dev/server/routes/bot-settings.ts`. Each change is saved
 * at once, so a text field writes to the form on `change`; only the name is checked with each key.
 */
import type { BotSettings } from '@tavro/sdk'

const DEFAULT_SETTINGS = {
  chat_model_id: '',
  chat_runtime: 'model',
  chat_acp_agent_id: '',
  chat_acp_project_path: '/data',
  chat_acp_project_mode: 'project',
  default_bot_agent_id: '',
  image_model_id: '',
  search_provider_id: '',
  fetch_provider_id: '',
  memory_enabled: false,
  tts_model_id: '',
  transcription_model_id: '',
  video_model_id: '',
  reasoning_effort: 'medium',
  show_tool_calls_in_im: false,
} satisfies BotSettings

export const DEFAULT_SETTINGS_FORM: SettingsForm = { ...DEFAULT_SETTINGS, timezone: '', name: '' }

export type SettingsField = keyof typeof DEFAULT_SETTINGS
export type SettingsForm = Required<Pick<BotSettings, SettingsField>> & { timezone: string; name: string }

export const SETTINGS_FIELD_KEYS = Object.keys(DEFAULT_SETTINGS) as SettingsField[]

/** What the form shows for a server's record: a missing or empty field has its default. */
export const settingsFields = (settings: BotSettings): Partial<SettingsForm> =>
  Object.fromEntries(
    SETTINGS_FIELD_KEYS.map((key) => [
      key,
      settings[key] === '' ? DEFAULT_SETTINGS[key] : (settings[key] ?? DEFAULT_SETTINGS[key]),
    ]),
  )

export const pickFields = (
  form: SettingsForm,
  keys: readonly (keyof SettingsForm)[],
): Partial<SettingsForm> => Object.fromEntries(keys.map((key) => [key, form[key]]))
