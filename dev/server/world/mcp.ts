/** The bots' MCP servers. None is started or called: words in its command or address decide how it behaves. */
import { randomUUID } from 'node:crypto'
import type { McpProbeResult, McpServer, McpServerInput } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import { type Bot, botIds } from './bots'

export interface StoredMcpServer {
  id: string
  input: McpServerInput
  /**
   * `probe` only computes a result; storing it here with its time is up to the caller.
   */
  lastProbe?: McpProbeResult & { at: string }
  isDiscovered?: boolean
  /**
   * An expired token still makes `auth_type` 'oauth' in the record, but `probe` asks for a new
   * sign-in.
   */
  token?: { expired: boolean }
}

/**
 * Every server that connects reports this same list.
 */
const TOOLS = [
  { name: 'search', description: 'Finds records by a few words.' },
  { name: 'read_record', description: 'Returns one record in full.' },
  { name: 'create_record', description: 'Adds a record.' },
  { name: 'list_changes', description: 'What changed since a given time.' },
]

export const mcpServers = slice('mcp-servers', () => {
  const inputs: McpServerInput[] = [
    {
      name: 'Berth database',
      is_active: true,
      command: 'berth-mcp',
      args: ['--schema', 'port ops'],
      env: { BERTH_PASSWORD: 'made-up-password' },
    },
    { name: 'Issue tracker', is_active: true, url: 'https://secure.issues.northwind.test/mcp' },
    { name: 'Tide tables', is_active: false, url: 'https://down.tides.northwind.test/sse', transport: 'sse' },
  ]
  return new Map<string, StoredMcpServer[]>([
    [botIds.atlas, inputs.map((input) => ({ id: randomUUID(), input }))],
  ])
})

/** The stored list itself: change it in place. */
export function mcpServersOf(state: State, bot: Bot): StoredMcpServer[] {
  const list = mcpServers(state).get(bot.id) ?? []
  // Keeps a newly made list in the state, so that a server pushed into it isn't lost.
  mcpServers(state).set(bot.id, list)
  return list
}

export function mcpServerOf(state: State, bot: Bot, id: string): StoredMcpServer {
  // Searches this bot's list alone, so the id of another bot's server gives the 404 as well.
  const server = mcpServersOf(state, bot).find((known) => known.id === id)
  if (!server) throw new Failure(404, 'mcp.connection_not_found')
  return server
}

export const endpointHas = ({ input }: StoredMcpServer, word: string) =>
  [input.url, input.command, ...(input.args ?? [])].join(' ').split(/\W+/).includes(word)

/**
 * Needs a URL, so a server started by a command never asks for sign-in, even with `secure` among
 * its arguments.
 */
export const asksForSignIn = (server: StoredMcpServer) => !!server.input.url && endpointHas(server, 'secure')

/**
 * The order decides: a server that is both `down` and `secure` reports the refused connection, not
 * the missing sign-in. Of the seeds, 'Tide tables' is refused, 'Issue tracker' answers 401 until
 * it has a valid token, and 'Berth database' connects. `is_active` isn't looked at.
 */
export function probe(server: StoredMcpServer): McpProbeResult {
  if (endpointHas(server, 'down')) return { status: 'error', error: 'connection refused' }
  if (asksForSignIn(server) && (!server.token || server.token.expired))
    return { status: 'error', error: '401 Unauthorized', auth_required: true }
  return { status: 'connected', tools: TOOLS }
}

/** Changes a server's settings. With a new address it loses its token, which belongs to the former one. */
export function changeMcpServer(server: StoredMcpServer, input: McpServerInput) {
  // Has to run before `input` is replaced, or the two addresses would always be equal. Changing
  // from a URL to a command counts as a new address too. `lastProbe` is kept.
  if (input.url !== server.input.url) Object.assign(server, { token: undefined, isDiscovered: false })
  server.input = input
}

export function mcpRecord({ id, input, lastProbe, token }: StoredMcpServer): McpServer {
  // What is left in `config` is the URL or command with its arguments and environment. A command
  // makes the type 'stdio' whatever the transport says; otherwise 'Tide tables' gives 'sse' and
  // 'Issue tracker', which names no transport, gives 'http'.
  const { name, is_active = true, transport = 'http', ...config } = input
  return {
    id,
    name,
    is_active,
    config,
    type: config.command ? 'stdio' : transport,
    status: lastProbe?.status ?? 'unknown',
    status_message: lastProbe?.error,
    tools_cache: lastProbe?.tools,
    last_probed_at: lastProbe?.at,
    auth_type: token ? 'oauth' : 'none',
  }
}
