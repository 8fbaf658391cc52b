/*
 * Keeps the coding agents of bots in one state slice, keyed by agent id and seeded with four
 * agents of a single bot. Lookups narrow step by step: agentsOf drops other bots' agents and
 * deleted ones, agentOf turns a miss into a 404, and usableAgent adds a 409 for a disabled agent.
 * The sign-in and quota helpers need no state, since they work from the stored agent alone.
 */
import type { AcpProfile, AgentQuota, BotAgent } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import { stableId } from '../seed/sections'
import { botIds } from './bots'

/** An external coding agent that is attached to a bot. */
export interface StoredAgent {
  botId: string
  record: BotAgent & Required<Pick<BotAgent, 'id' | 'name' | 'runtime' | 'enabled' | 'metadata'>>
  /** No longer listed; its sessions stay. */
  deleted?: boolean
  /** The account that its runtime is signed in to. */
  accountEmail?: string
  /** How much of its account's five-hour limit is used. */
  usedPercent: number
}

export const agentIds = {
  codex: stableId('agent codex'),
  claude: stableId('agent claude-code'),
  grok: stableId('agent grok-build'),
  reviewer: stableId('agent reviewer'),
} as const

/** The kind of credential that an API key is, keyed by direct runtime. */
export const API_KEY_KINDS = new Map([
  ['codex', 'openai_api_key'],
  ['claude-code', 'anthropic_api_key'],
  ['grok-build', 'xai_api_key'],
])

/**
 * The ids of the managed fields are the keys under which an agent keeps its values in
 * `metadata.managed`, as the seeded reviewer does with `command` and `arguments`.
 */
export const acpProfiles: AcpProfile[] = [
  {
    id: 'acp',
    description: 'Any agent that speaks the agent client protocol',
    setup_modes: ['api_key'],
    managed_fields: [
      { id: 'command', label: 'Command', placeholder: 'my-agent', type: 'text', required: true },
      { id: 'arguments', label: 'Arguments', placeholder: '--stdio', type: 'textarea' },
    ],
  },
  {
    id: 'pilot',
    display_name: 'Pilot',
    description: 'Reviews changes before they are merged',
    setup_modes: ['api_key', 'self'],
    managed_fields: [
      { id: 'base_url', label: 'Address', placeholder: 'https://pilot.example', type: 'url' },
      {
        id: 'api_key',
        label: 'API key',
        help: 'From the team page of Pilot',
        type: 'password',
        required: true,
      },
    ],
  },
]

/**
 * A disabled agent gets no account email, so the seeded Grok agent also counts as signed out in
 * isAuthenticated. The runtime doubles as the id of the tool that the agent depends on.
 */
const direct = (id: string, name: string, runtime: string, auth: string, enabled = true): StoredAgent => ({
  botId: botIds.atlas,
  accountEmail: enabled ? 'engineering@northwind.test' : undefined,
  usedPercent: 38,
  record: {
    id,
    name,
    runtime,
    enabled,
    reports_quota: runtime !== 'grok-build',
    dependency: { dependency_id: runtime },
    metadata: { provider: runtime, auth },
  },
})

export const agents = slice('agents', () => {
  const seeded: StoredAgent[] = [
    direct(agentIds.codex, 'Codex', 'codex', 'chatgpt'),
    direct(agentIds.claude, 'Claude Code', 'claude-code', 'claude_account'),
    direct(agentIds.grok, 'Grok Build', 'grok-build', 'grok_account', false),
    {
      botId: botIds.atlas,
      usedPercent: 0,
      record: {
        id: agentIds.reviewer,
        name: 'Harbour reviewer',
        runtime: 'acp',
        enabled: true,
        metadata: { provider: 'acp', managed: { command: 'harbour-review', arguments: '--stdio' } },
      },
    },
  ]
  // The key has to be the record's own id, because agentOf compares that id and not the key.
  return new Map(seeded.map((agent) => [agent.record.id, agent]))
})

/**
 * Deleted agents stay in the map and are hidden here, so code that reads the slice directly still
 * meets them.
 */
export const agentsOf = (state: State, botId: string) =>
  [...agents(state).values()].filter((agent) => agent.botId === botId && !agent.deleted)

export function agentOf(state: State, botId: string, id: string): StoredAgent {
  // An agent of another bot gives the same 404 as an unknown id.
  const agent = agentsOf(state, botId).find(({ record }) => record.id === id)
  if (!agent) throw new Failure(404, 'bot_agent.not_found')
  return agent
}

/** The agent, when a new chat may use it. */
export function usableAgent(state: State, botId: string, id: string): StoredAgent {
  const agent = agentOf(state, botId, id)
  if (!agent.record.enabled) throw new Failure(409, 'bot_agent.unavailable')
  return agent
}

/** An ACP agent brings its own sign-in. */
export function isAuthenticated({ record, accountEmail }: StoredAgent): boolean {
  // Runtimes without an entry in the map, such as `acp`, need no credential here.
  if (!API_KEY_KINDS.has(record.runtime)) return true
  // With `api_key` the account email is ignored: a missing credential id means signed out even if
  // an email is stored.
  return !!(record.metadata.auth === 'api_key' ? record.agent_credential_id : accountEmail)
}

const HOUR = 3_600_000
/**
 * Rounds down to the full hour before adding, so repeated calls within an hour return the same
 * time. At 10:25 UTC, four hours ahead gives 14:00, not 14:25.
 */
const hoursAhead = (hours: number) => new Date((Math.floor(Date.now() / HOUR) + hours) * HOUR).toISOString()

/**
 * The stored percentage fills the five-hour window and alone decides `limit_reached`: 38 leaves it
 * false, 100 sets it. The seven-day window is a constant 61 percent.
 */
export const quotaOf = ({ usedPercent }: StoredAgent) =>
  ({
    limit_reached: usedPercent >= 100,
    windows: [
      { window_minutes: 300, used_percent: usedPercent, resets_at: hoursAhead(4) },
      { window_minutes: 10_080, used_percent: 61, resets_at: hoursAhead(77) },
    ],
  }) satisfies AgentQuota
