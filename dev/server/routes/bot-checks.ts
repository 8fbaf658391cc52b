/*
 * Makes up the health checks of a bot from its stored status and issueCount, without probing
 * anything. A failed bot gets one check with its setup error; any other gets the passing workspace
 * checks, followed by sample problems.
 */
import type { BotCheck } from '@tavro/sdk'
import { dataPlane, get } from '../core/route'
import type { Bot } from '../world/bots'

/**
 * The extra fields are spread last, so a status in them replaces 'ok'. The id equals the type, so
 * a type should appear only once in a bot's list.
 */
const check = (type: string, title: string, summary: string, more: BotCheck = {}): BotCheck => ({
  id: type,
  type,
  title_key: `bots.checks.titles.${title}`,
  summary,
  status: 'ok',
  ...more,
})

/** The problems that bots can have. A bot has the first ones, as many as its `issueCount`. */
const PROBLEMS = [
  check('mcp.connection', 'mcpConnection', 'The server did not answer.', {
    status: 'error',
    subtitle: 'warehouse-db',
    detail:
      'initialize: POST https://mcp.northwind.example/warehouse\ndial tcp 10.4.0.17:443: connect: connection refused',
  }),
  check('channel.connection', 'channelConnection', 'The connection was lost and is being restored.', {
    status: 'warn',
    subtitle: 'Slack',
    detail: 'socket closed with code 1006; attempt 4 follows in 16s',
  }),
]

function checksOf(bot: Bot): BotCheck[] {
  // Returns early, so a failed bot shows neither passing checks nor the problems from its
  // issueCount.
  if (bot.status === 'failed') {
    const metadata = { setup_error_code: bot.setupError ?? 'workspace_setup_failed' }
    return [
      check('container.init', 'containerInit', 'The workspace could not be set up.', {
        status: 'error',
        metadata,
      }),
    ]
  }
  // An issueCount of 1 adds only the MCP problem, 2 adds the channel as well, and a higher count
  // adds no more, since slice stops at the end of the list.
  return [
    check('container.init', 'containerInit', 'The workspace is set up.'),
    check('container.record', 'containerRecord', 'The workspace is registered.'),
    check('container.task', 'containerTask', 'The workspace answers.'),
    check('container.data_path', 'containerDataPath', 'The data folder can be written.', { detail: '/data' }),
    ...PROBLEMS.slice(0, bot.issueCount),
  ]
}

export default dataPlane(get('/bots/{id}/checks', ({ bot }) => ({ items: checksOf(bot) })))
