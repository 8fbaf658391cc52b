/** The tools that a workspace can hold, and which of them each bot has. Nothing is really downloaded. */
import type { WorkspaceDependency, WorkspaceState } from '@tavro/sdk'
import { sha256 } from '../../core/codes'
import { Failure } from '../../core/failure'
import { slice, type State } from '../../core/state'
import { type Bot, botIds } from '../bots'
import { findContainer } from '../containers'
import { type Shape, toolIconUrl } from './icons'

/**
 * Narrows the fields that the code here reads for each tool, so lookups need no fallbacks.
 */
export type ToolDefinition = WorkspaceDependency & { id: string; latest_version: string; requires: string[] }

/** The state of a tool in a bot's workspace. */
export type ToolCopy = Pick<
  WorkspaceDependency,
  'status' | 'installed_version' | 'previous_version' | 'last_error_code' | 'request_id'
>

function tool(
  id: string,
  name: string,
  version: string,
  shape: Shape,
  description: string,
  more: WorkspaceDependency = {},
): ToolDefinition {
  // The order of the spread matters: `more` can replace the category, the source, the
  // prerequisites and the platform support, but not the id, the version or what is derived from
  // them.
  return {
    category: 'tool',
    source: 'managed',
    requires: [],
    platform_supported: true,
    ...more,
    id,
    name,
    description,
    latest_version: version,
    icon_url: toolIconUrl(shape),
    definition_revision: sha256(`${id} ${version}`).slice(0, 16),
  }
}

/**
 * Each agent tool needs `node`, so installing one through an app brings `node` along first.
 */
const agentTool = (id: string, name: string, version: string) =>
  tool(id, name, version, 'prompt', `Runs ${name} agents in the workspace`, {
    category: 'agent',
    requires: ['node'],
  })

/**
 * Listings name these ids among their needs, and direct agents name them as their runtime. An id
 * that is missing here makes toolOf throw a 404.
 */
export const TOOLS = [
  tool('node', 'Node.js', '22.12.0', 'code', 'JavaScript runtime'),
  tool('python', 'Python', '3.13.1', 'code', 'Python runtime with its package installer'),
  tool('ffmpeg', 'FFmpeg', '7.1.0', 'play', 'Converts audio and video'),
  tool('ocr', 'Text recognizer', '5.4.1', 'lens', 'Reads text in scans and photos', { requires: ['python'] }),
  tool('sql-shell', 'SQL shell', '3.47.2', 'grid', 'Queries databases and CSV files'),
  tool('browser-driver', 'Browser driver', '1.49.0', 'picture', 'Steers a browser without a window', {
    requires: ['node'],
  }),
  tool('notebook-kernel', 'Notebook kernel', '6.29.5', 'chart', 'Runs notebook cells', {
    requires: ['python'],
  }),
  tool('phone-sdk', 'Phone SDK', '16.2.0', 'code', 'Needs a desktop operating system', {
    platform_supported: false,
  }),
  agentTool('codex', 'Codex', '0.58.0'),
  agentTool('claude-code', 'Claude Code', '2.0.41'),
  agentTool('grok-build', 'Grok Build', '0.9.3'),
]

export function toolOf(id: string): ToolDefinition {
  const found = TOOLS.find((each) => each.id === id)
  if (!found) throw new Failure(404, 'workspace_dependency.not_found')
  return found
}

/** The tools with all that they need, each after its prerequisites. */
export const withPrerequisites = (ids: string[]): string[] => [
  ...new Set(ids.flatMap((id) => [...withPrerequisites(toolOf(id).requires), id])),
]

/**
 * Serves tool copies and app installations alike. A missing or empty status counts as at rest.
 */
export const isInProgress = ({ status = '' }) => ['installing', 'updating', 'removing'].includes(status)

/**
 * Starts from the latest version, and `more` can override it: the seeded Python stays at 12.7 of
 * its 3.x line, behind the latest 3.13.1, and so has something to update.
 */
const installed = (id: string, more: ToolCopy = {}): [string, ToolCopy] => [
  id,
  { status: 'installed', installed_version: toolOf(id).latest_version, ...more },
]

/** Keyed by bot id, then by tool id. */
const copies = slice(
  'workspace-tools',
  () =>
    new Map<string, Map<string, ToolCopy>>([
      [botIds.atlas, new Map([installed('node'), installed('codex'), installed('claude-code')])],
      [
        botIds.mira,
        new Map([
          installed('python', { installed_version: '3.12.7', previous_version: '3.11.9' }),
          ['ffmpeg', { status: 'failed', last_error_code: 'workspace_dependency.operation_failed' }],
        ]),
      ],
    ]),
  {
    // A copy caught in the middle of an operation would otherwise offer no actions. Its installed
    // version is left alone, so a tool that was being updated still counts as installed, and one
    // that was being installed for the first time can be installed again.
    onRestore(byBot) {
      const interrupted = [...byBot.values()].flatMap((tools) => [...tools.values()]).filter(isInProgress)
      for (const copy of interrupted) {
        Object.assign(copy, {
          status: 'failed',
          last_error_code: 'workspace_dependency.operation_interrupted',
        })
      }
    },
  },
)

export function toolCopies(state: State, botId: string): Map<string, ToolCopy> {
  // Stores the new map instead of returning a loose one, so that what callers add or delete in it
  // reaches the state.
  if (!copies(state).has(botId)) copies(state).set(botId, new Map())
  return copies(state).get(botId)!
}

/**
 * Goes by the installed version and not by the status. The seeded `ffmpeg` has failed without a
 * version and offers `install`; the seeded Python has a previous version and so offers `rollback`
 * besides the other three. A tool that the platform does not support offers nothing.
 */
function allowedActions(definition: ToolDefinition, copy: ToolCopy): string[] {
  if (!definition.platform_supported || isInProgress(copy)) return []
  if (!copy.installed_version) return ['install']
  return ['update', 'reinstall', 'remove', ...(copy.previous_version ? ['rollback'] : [])]
}

export function toolRecord(state: State, botId: string, id: string): ToolDefinition {
  const definition = toolOf(id)
  const copy = toolCopies(state, botId).get(id) ?? {}
  // The copy is laid over the definition in a new object, so neither is changed. A tool that the
  // bot lacks has an empty copy and shows the bare definition with `install`, if the platform
  // supports it.
  return { ...definition, ...copy, actions: allowedActions(definition, copy) }
}

/**
 * Separates a container that does not exist from one that is stopped, as the error code below
 * depends on it.
 */
export function workspaceStateOf(state: State, bot: Bot): WorkspaceState {
  const container = findContainer(state, bot)
  if (!container) return 'missing'
  return container.running ? 'running' : 'not_running'
}

export function requireRunningWorkspace(state: State, bot: Bot) {
  const workspace = workspaceStateOf(state, bot)
  // The state becomes part of the code, for example `workspace_dependency.workspace_not_running`.
  if (workspace !== 'running') throw new Failure(409, `workspace_dependency.workspace_${workspace}`)
}
