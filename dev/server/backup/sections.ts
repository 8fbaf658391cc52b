/** The sections of a backup: what each saves of a bot, and how that is restored. */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import type { AclEffect, BotSettingsChange, McpServerInput } from '@tavro/sdk'
import { publishActivity } from '../chat/activity'
import { media } from '../chat/media'
import { Failure } from '../core/failure'
import type { State } from '../core/state'
import { changeSettings, settingsOf } from '../routes/bot-settings'
import { checkDetails, checkExecution } from '../schedules/checks'
import { announceChange, schedules, schedulesOf, type StoredSchedule } from '../schedules/store'
import type { Bot } from '../world/bots'
import { accessOf, type StoredRule } from '../world/channels/access'
import { channelsOf, saveChannel, type StoredChannel } from '../world/channels/configs'
import { type Chat, chats } from '../world/chats'
import { changeMcpServer, mcpServersOf } from '../world/mcp'
import { catalogOf, providerOf, type StoredModel, type StoredProvider } from '../world/models'
import { workspaceFolder, workspacePath } from '../world/workspace'
import { withGrants, withManagers, withMemories } from './extras'

/** The label names an entry to the user, and tells whether a bot has it already. */
export interface Entry<Value = unknown> {
  label: string
  value: Value
}

export interface Section<Value = unknown> {
  sensitive?: boolean
  read(state: State, bot: Bot): Entry<Value>[]
  /** Empties the section before a "replace". Without this function, a section can only be merged. */
  clear?(state: State, bot: Bot): void
  /** A `Failure` skips this entry alone. */
  restore(state: State, bot: Bot, entry: Entry<Value>): void
}

const chatsOf = (state: State, bot: Bot) =>
  [...chats(state).values()].filter(({ record }) => record.bot_id === bot.id)
const toBase64 = (bytes: Buffer) => bytes.toString('base64')

const settings: Section<BotSettingsChange> = {
  read: (state, bot) => [{ label: 'Bot settings', value: settingsOf(state, bot) }],
  // External agents are no part of a backup, so the bot keeps its own choice of them.
  restore(state, bot, { value }) {
    const { chat_runtime, chat_acp_agent_id, default_bot_agent_id } = settingsOf(state, bot)
    changeSettings(state, bot, { ...value, chat_runtime, chat_acp_agent_id, default_bot_agent_id })
  },
}

/** Models belong to the team: an import adds what is missing, and removes none. */
const models: Section<{ model: StoredModel; provider: StoredProvider }> = {
  sensitive: true,
  read(state, bot) {
    const catalog = catalogOf(state, bot.teamId)
    const chosen = Object.values(settingsOf(state, bot))
    return catalog.models
      .filter(({ id }) => chosen.includes(id))
      .map((model) => ({
        label: model.name ?? model.id,
        value: { model, provider: providerOf(catalog, model.provider_id) },
      }))
  },
  restore(state, bot, { value: { model, provider } }) {
    const catalog = catalogOf(state, bot.teamId)
    if (!catalog.providers.some(({ id }) => id === provider.id)) catalog.providers.push(provider)
    if (!catalog.models.some(({ id }) => id === model.id)) catalog.models.push(model)
  },
}

function ruleLabel({ effect, channel_identity_id, subject_channel_type, source_scope }: StoredRule) {
  const conditions = [channel_identity_id, subject_channel_type, ...Object.values(source_scope ?? {})]
  return `${effect}: ${conditions.filter(Boolean).join(', ') || 'everyone'}`
}

const acl: Section<StoredRule | AclEffect> = {
  read(state, bot) {
    const { defaultEffect, rules } = accessOf(state, bot)
    const listed = rules.map((rule) => ({ label: ruleLabel(rule), value: rule }))
    return [{ label: `${defaultEffect} by default`, value: defaultEffect }, ...listed]
  },
  clear: (state, bot) => accessOf(state, bot).rules.splice(0),
  restore(state, bot, { label, value }) {
    const access = accessOf(state, bot)
    if (typeof value === 'string') access.defaultEffect = value
    else if (!access.rules.some((rule) => ruleLabel(rule) === label))
      access.rules.push({ ...value, id: randomUUID() })
  },
}

const channels: Section<StoredChannel> = {
  sensitive: true,
  read: (state, bot) => channelsOf(state, bot).map((value) => ({ label: value.channel_type, value })),
  clear: (state, bot) => channelsOf(state, bot).splice(0),
  restore: (state, bot, { value }) => saveChannel(state, bot, value),
}

/** Tokens aren't saved: the user has to sign in to a restored server again. */
const mcp: Section<McpServerInput> = {
  sensitive: true,
  read: (state, bot) => mcpServersOf(state, bot).map(({ input }) => ({ label: input.name, value: input })),
  clear: (state, bot) => mcpServersOf(state, bot).splice(0),
  restore(state, bot, { value: input }) {
    const known = mcpServersOf(state, bot).find((server) => server.input.name === input.name)
    if (known) changeMcpServer(known, input)
    else mcpServersOf(state, bot).push({ id: randomUUID(), input })
  },
}

/** Another bot doesn't get the schedule's session, agent and folder: there it runs in new sessions of its own. */
const scheduled: Section<Pick<StoredSchedule, 'botId' | 'details' | 'execution'>> = {
  read: (state, bot) =>
    schedulesOf(state, bot).map(({ botId, details, execution }) => ({
      label: details.name,
      value: { botId, details, execution },
    })),
  clear(state, bot) {
    for (const { id } of schedulesOf(state, bot)) schedules(state).delete(id)
  },
  restore(state, bot, { label, value: { botId, details, execution: saved } }) {
    if (schedulesOf(state, bot).some((known) => known.details.name === label)) return
    const { max_run_seconds, model_id } = saved
    const execution = botId === bot.id ? saved : { max_run_seconds, model_id, run_target: 'new_session' }
    checkDetails(details)
    checkExecution(state, bot, execution)
    const schedule = { id: randomUUID(), botId: bot.id, userId: bot.ownerId, details, execution, runs: [] }
    schedules(state).set(schedule.id, schedule)
    announceChange(state, schedule)
  },
}

const history: Section<Chat> = {
  read: (state, bot) =>
    chatsOf(state, bot).map(({ record, turns }) => ({ label: record.title, value: { record, turns } })),
  clear(state, bot) {
    for (const { record } of chatsOf(state, bot)) chats(state).delete(record.id)
  },
  restore(state, bot, { value }) {
    const { bot_id, title, created_at } = value.record
    if (chatsOf(state, bot).some(({ record }) => record.title === title && record.created_at === created_at))
      return
    // Attachments name their bot too.
    const chat = JSON.parse(JSON.stringify(value).replaceAll(bot_id, bot.id)) as Chat
    chat.record.id = randomUUID()
    if (bot_id !== bot.id) delete chat.record.workdir_id
    chats(state).set(chat.record.id, chat)
    publishActivity(state, bot.id, { type: 'session_created', session_id: chat.record.id })
  },
}

const assets: Section<{ mime: string; base64: string }> = {
  read(state, bot) {
    const mentioned = JSON.stringify(chatsOf(state, bot))
    return [...media(state)]
      .filter(([hash]) => mentioned.includes(hash))
      .map(([label, { mime, bytes }]) => ({ label, value: { mime, base64: toBase64(bytes) } }))
  },
  restore(state, _bot, { label, value: { mime, base64 } }) {
    if (!media(state).has(label)) media(state).set(label, { mime, bytes: Buffer.from(base64, 'base64') })
  },
}

/** Links are left out: they may lead anywhere on this computer. */
const filesIn = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return filesIn(path)
    return entry.isFile() ? [path] : []
  })

const workspace: Section<string> = {
  read(state, bot) {
    const folder = workspaceFolder(state, bot)
    return filesIn(folder).map((file) => ({
      label: relative(folder, file),
      value: toBase64(readFileSync(file)),
    }))
  },
  restore(state, bot, { label, value }) {
    const file = workspacePath(state, bot, label)
    try {
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, value, 'base64')
    } catch {
      // A folder stands where the file belongs, or the other way round.
      throw new Failure(409, 'http.conflict')
    }
  },
}

export const SECTIONS = Object.entries<Section>({
  settings,
  models,
  acl: withGrants(withManagers(acl)),
  channels,
  mcp,
  schedules: scheduled,
  history,
  assets,
  workspace: withMemories(workspace),
})
