import { readFile } from 'node:fs/promises'
import { Failure } from '../core/failure'
import { dataPlane, get, post } from '../core/route'
import { workspacePath } from '../world/workspace'

const SUPPORTED = [
  'PreToolUse',
  'PostToolUse',
  'ToolError',
  'ApprovalRequested',
  'ApprovalResolved',
  'TurnStart',
  'TurnEnd',
]
const PLANNED = ['MemoryWritten', 'ChannelMessageSent', 'WorkspaceStopped']

interface Hook {
  name?: string
  event?: string
  matcher?: string
  enabled?: boolean
}

export default dataPlane(
  get('/bots/{bot_id}/hooks/events', { needs: 'manage' }, () => ({
    events: [...SUPPORTED, ...PLANNED].map((name) => ({ name, runtime_supported: SUPPORTED.includes(name) })),
  })),

  /** Tells which saved hooks match. Their commands are not run: they would run on this computer. */
  post('/bots/{bot_id}/hooks/test', { needs: 'manage' }, async (call) => {
    const { event, tool } = call.body<{ event: string; tool?: { name?: string } }>('event')
    if (![...SUPPORTED, ...PLANNED].includes(event)) throw new Failure(400, 'http.bad_request')
    const path = workspacePath(call.state, call.bot, '/data/.tavro/hooks.json')
    try {
      const config: { enabled?: boolean; hooks?: Hook[] } = JSON.parse(await readFile(path, 'utf8'))
      const matched = (config.enabled === false ? [] : (config.hooks ?? []))
        .filter((hook) => hook.enabled !== false && hook.event === event)
        .filter((hook) => new RegExp(hook.matcher ?? '').test(tool?.name ?? ''))
      return { event, decision: 'allow', matched_hooks: matched.map((hook) => hook.name) }
    } catch {
      // The file is missing, is no hooks file, or holds a matcher that is no expression.
      throw new Failure(400, 'http.bad_request')
    }
  }),
)
