import { randomUUID } from 'node:crypto'
import type { McpServerInput } from '@tavro/sdk'
import { z } from 'zod'
import { paced } from '../../chat/pace'
import { Failure, invalidField } from '../../core/failure'
import { dataPlane, del, get, post, put } from '../../core/route'
import {
  changeMcpServer,
  mcpRecord,
  mcpServerOf,
  mcpServersOf,
  probe,
  type StoredMcpServer,
} from '../../world/mcp'

const MANAGE = { needs: 'manage' } as const
const PROBE_MS = 500

const texts = z.record(z.string(), z.string())
const endpointSchema = z
  .object({
    command: z.string(),
    args: z.array(z.string()),
    env: texts,
    cwd: z.string(),
    url: z.url({ protocol: /^https?$/ }),
    headers: texts,
    transport: z.enum(['http', 'sse']),
  })
  .partial()

function checkedEndpoint(given: unknown) {
  const { data, error } = endpointSchema.safeParse(given)
  if (error) throw invalidField(error.issues[0]?.path[0] ?? 'mcpServers')
  if (!data.command === !data.url) throw new Failure(400, 'mcp.endpoint_invalid')
  return data
}

function checkedInput(body: McpServerInput, others: StoredMcpServer[]): McpServerInput {
  if (others.some(({ input }) => input.name === body.name)) throw new Failure(409, 'mcp.name_taken')
  return { name: body.name, is_active: body.is_active, ...checkedEndpoint(body) }
}

export default dataPlane(
  get('/bots/{bot_id}/mcp', MANAGE, ({ state, bot }) => ({ items: mcpServersOf(state, bot).map(mcpRecord) })),

  get('/bots/{bot_id}/mcp/{id}', MANAGE, ({ state, bot, params }) =>
    mcpRecord(mcpServerOf(state, bot, params.id)),
  ),

  post('/bots/{bot_id}/mcp', MANAGE, (call) => {
    const servers = mcpServersOf(call.state, call.bot)
    const server = { id: randomUUID(), input: checkedInput(call.body('name'), servers) }
    servers.push(server)
    return mcpRecord(server)
  }),

  put('/bots/{bot_id}/mcp/{id}', MANAGE, (call) => {
    const server = mcpServerOf(call.state, call.bot, call.params.id)
    const others = mcpServersOf(call.state, call.bot).filter((other) => other !== server)
    changeMcpServer(server, checkedInput(call.body('name'), others))
    return mcpRecord(server)
  }),

  del('/bots/{bot_id}/mcp/{id}', MANAGE, ({ state, bot, params }) => {
    const servers = mcpServersOf(state, bot)
    servers.splice(servers.indexOf(mcpServerOf(state, bot, params.id)), 1)
  }),

  post('/bots/{bot_id}/mcp/{id}/probe', MANAGE, async (call) => {
    const server = mcpServerOf(call.state, call.bot, call.params.id)
    await call.pause(paced(call.state, PROBE_MS))
    const result = probe(server)
    server.lastProbe = { ...result, at: new Date().toISOString() }
    return result
  }),

  /** All or nothing. A server of the same name is updated, and stays on or off as it was. */
  put('/bots/{bot_id}/mcp-ops/import', MANAGE, (call) => {
    const given = z.record(z.string(), z.unknown()).safeParse(call.body('mcpServers').mcpServers).data
    if (!given) throw invalidField('mcpServers')
    const servers = mcpServersOf(call.state, call.bot)
    const inputs = Object.entries(given).map(([name, entry]) => ({ name, ...checkedEndpoint(entry) }))
    for (const input of inputs) {
      const known = servers.find((server) => server.input.name === input.name)
      if (known) changeMcpServer(known, { ...input, is_active: known.input.is_active })
      else servers.push({ id: randomUUID(), input })
    }
  }),
)
