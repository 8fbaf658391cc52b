/*
 * Keeps each bot's settings and works out its time zone. `settingsOf` takes the saved settings, or
 * defaults if there are none, and adds the zone fields afresh on each read. `changeSettings`
 * builds on that result and stores it whole.
 */
import type { BotSettings, BotSettingsChange } from '@tavro/sdk'
import { dataPlane, get, put } from '../core/route'
import { slice, type State } from '../core/state'
import { stableId } from '../seed/sections'
import { users } from '../world/accounts'
import { type Bot, botIds } from '../world/bots'

const settings = slice('bot-settings', () => new Map<string, BotSettingsChange>())

export function settingsOf(state: State, bot: Bot): BotSettings {
  const ownerZone = users(state).get(bot.ownerId)?.timezone
  // The bot's own zone wins, then its owner's, then UTC. A bot without a zone whose owner has
  // `Europe/Berlin` gets that as both effective and inherited zone, with `owner` as the source.
  const zone = {
    effective_timezone: bot.timezone || ownerZone || 'UTC',
    inherited_timezone: ownerZone || 'UTC',
    inherited_timezone_source: ownerZone ? 'owner' : 'system',
  }
  const known = settings(state).get(bot.id) ?? {
    // A bot that was created here has no model until one is saved.
    chat_model_id: Object.values<string>(botIds).includes(bot.id) ? stableId('model deep') : '',
    chat_runtime: 'model',
    chat_acp_agent_id: '',
    chat_acp_project_path: '/data',
    chat_acp_project_mode: 'project',
    default_bot_agent_id: '',
    image_model_id: '',
    search_provider_id: '',
    fetch_provider_id: '',
    memory_enabled: true,
    memory_llm_model_id: '',
    tts_model_id: '',
    transcription_model_id: '',
    video_model_id: '',
    reasoning_effort: 'medium',
    show_tool_calls_in_im: false,
    display_enabled: bot.id === botIds.mira || bot.id === botIds.atlas,
  }
  // `zone` must come last: saved settings also hold the zone fields of the time they were saved,
  // which would otherwise hide a later change of zone.
  return { ...known, ...zone }
}

export function changeSettings(state: State, bot: Bot, change: BotSettingsChange) {
  settings(state).set(bot.id, { ...settingsOf(state, bot), ...change })
}

export default dataPlane(
  get('/bots/{bot_id}/settings', ({ state, bot }) => settingsOf(state, bot)),
  /** Changes only the fields that are there. */
  put('/bots/{bot_id}/settings', { needs: 'manage' }, (call) => {
    changeSettings(call.state, call.bot, call.body())
    return settingsOf(call.state, call.bot)
  }),
)
