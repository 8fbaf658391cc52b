/*
 * Manages the tools in a bot's workspace: lists them, checks them ahead of an install, runs their
 * scripts and shows the text of those scripts. Install, update and reinstall share one handler,
 * which does its checks first and then reports progress as a stream of events. A rollback swaps
 * two versions at once, without a job. The commands at the end control how the next script
 * behaves.
 */
import type { DependencyOperationRequest, DependencyStreamEvent } from '@tavro/sdk'
import type { Call } from '../../core/call'
import { sha256 } from '../../core/codes'
import { Failure } from '../../core/failure'
import { dataPlane, get, post } from '../../core/route'
import type { State } from '../../core/state'
import { iconReply } from '../../world/apps/icons'
import {
  isInProgress,
  requireRunningWorkspace,
  toolCopies,
  toolOf,
  toolRecord,
  TOOLS,
  withPrerequisites,
  workspaceStateOf,
} from '../../world/apps/tools'
import { installTool, nextScript, startJob } from '../../world/apps/work'

const MANAGE = { needs: 'manage' } as const

/**
 * The gate for each change to a tool. One tool in progress blocks the whole bot, not just that
 * tool, and the action has to be among those that the tool's record offers at this moment.
 */
function allowedTool({ state, bot, params }: Call<object>, action: string) {
  requireRunningWorkspace(state, bot)
  const tool = toolRecord(state, bot.id, params.dep_id!)
  if ([...toolCopies(state, bot.id).values()].some(isInProgress))
    throw new Failure(409, 'workspace_dependency.busy')
  if (tool.actions?.includes(action)) return tool
  throw new Failure(
    409,
    `workspace_dependency.${action === 'rollback' ? 'rollback_unavailable' : 'action_unsupported'}`,
  )
}

/**
 * Takes the action and returns the route's handler. Checks stay outside `startJob`, so a refusal
 * reaches the client as a plain error and not as an event in a stream that has already begun.
 */
const runScript = (action: string) => (call: Call<DependencyOperationRequest>) => {
  const { id, requires, definition_revision } = allowedTool(call, action)
  const { version, prerequisite_revisions = {} } = call.body()
  const missing = withPrerequisites(requires).filter(
    (each) => !toolRecord(call.state, call.bot.id, each).installed_version,
  )
  // The client has to name the revision of each missing prerequisite, as proof of what it agreed
  // to install. If `a` is missing and the request leaves it out, undefined differs from its
  // revision and the answer is 409.
  if (missing.some((each) => prerequisite_revisions[each] !== toolOf(each).definition_revision)) {
    throw new Failure(409, 'workspace_dependency.prerequisites_changed')
  }
  return startJob<DependencyStreamEvent>(call, async (job) => {
    job.emit({ type: 'started', dependency_id: id, version, definition_revision })
    // One after another, and before the tool itself, which needs them in place.
    for (const each of missing) await installTool(job, each)
    const installed = await installTool(job, id, version)
    // Reports the version that `installTool` returned, since the request may have named none.
    job.emit({ type: 'done', version: installed, entrypoints: { [id]: `/opt/tools/bin/${id}` } })
  })
}

/**
 * Builds the text that the script route shows. Just the id and the action are filled in here;
 * names such as `$TOOL_HOME` stay as they are, for the shell to replace from the `env` list sent
 * along.
 */
function scriptOf(id: string, action: string): string {
  const steps =
    action === 'remove'
      ? ['rm -rf "$TOOL_HOME"', `rm -f /opt/tools/bin/${id}`]
      : [
          'mkdir -p "$TOOL_HOME/$TOOL_VERSION"',
          `fetch --token "$MIRROR_TOKEN" "https://mirror.example/${id}-$TOOL_VERSION.tar.gz" | tar -xz -C "$TOOL_HOME/$TOOL_VERSION"`,
          `ln -sfn "$TOOL_HOME/$TOOL_VERSION/bin/${id}" /opt/tools/bin/${id}`,
        ]
  // With `set -eu` the shell stops at a failing step or an unset variable, so `rm -rf` doesn't run
  // with an unset `TOOL_HOME`.
  return ['set -eu', `# ${action} ${id}`, ...steps, ''].join('\n')
}

export default dataPlane(
  get('/workspace-dependencies', () => ({ items: TOOLS })),
  get('/workspace-dependencies/icons/{digest}', ({ params }) => iconReply(params.digest)),

  get('/bots/{bot_id}/dependencies', MANAGE, ({ state, bot }) => ({
    items: TOOLS.map(({ id }) => toolRecord(state, bot.id, id)),
  })),

  post('/bots/{bot_id}/dependencies/preflight', MANAGE, (call) => {
    const { state, bot } = call
    const workspace_state = workspaceStateOf(state, bot)
    // Without a running workspace the body isn't read and `items` stays empty: the client learns
    // the workspace's state and nothing about the tools.
    const asked = workspace_state === 'running' ? call.body('dependency_ids').dependency_ids : []
    const items = asked.map((id) => {
      const { name, installed_version, platform_supported } = toolRecord(state, bot.id, id)
      // An unsupported platform outweighs this result below, even for a tool that has an installed
      // version.
      const found = installed_version ? 'satisfied' : 'missing'
      return {
        dependency_id: id,
        name,
        installed_version,
        state: platform_supported ? found : 'platform_unsupported',
      }
    })
    return { workspace_state, items }
  }),

  post('/bots/{bot_id}/dependencies/{dep_id}/install', MANAGE, runScript('install')),
  post('/bots/{bot_id}/dependencies/{dep_id}/update', MANAGE, runScript('update')),
  post('/bots/{bot_id}/dependencies/{dep_id}/reinstall', MANAGE, runScript('reinstall')),

  post('/bots/{bot_id}/dependencies/{dep_id}/rollback', MANAGE, (call) => {
    const { id, installed_version, previous_version } = allowedTool(call, 'rollback')
    // The two versions trade places, so a rollback can itself be undone: from 2 with previous 1 to
    // 1 with previous 2, and back again.
    const swapped = {
      status: 'installed',
      installed_version: previous_version,
      previous_version: installed_version,
    }
    toolCopies(call.state, call.bot.id).set(id, swapped)
    return toolRecord(call.state, call.bot.id, id)
  }),

  get('/bots/{bot_id}/dependencies/{dep_id}/script', MANAGE, ({ params, query }) => {
    // Read from the catalog and not from the bot's copy, so the script is shown for the latest
    // version, whatever is installed.
    const { id, definition_revision, latest_version } = toolOf(params.dep_id)
    const action = query.get('action') ?? 'install'
    const script = scriptOf(id, action)
    // The token is listed by name and marked secret, without a value, so a reader sees that the
    // script needs it but not what it is.
    const env = [
      { key: 'TOOL_HOME', value: `/opt/tools/${id}` },
      { key: 'TOOL_VERSION', value: latest_version },
      { key: 'MIRROR_TOKEN', secret: true },
    ]
    return {
      dependency_id: id,
      action,
      definition_revision,
      digest: `sha256:${sha256(script)}`,
      exec: 'sh -s',
      timeout_seconds: 600,
      env,
      script,
    }
  }),
)

export const commands = {
  /** The next script of a tool fails, prints that many more lines, or stands still until `release-script`. */
  'next-script'({ fail, lines, hold }: { fail?: boolean; lines?: number; hold?: boolean }, state: State) {
    // Both settings are written on each call, so leaving one out clears what an earlier call had
    // set.
    const script = Object.assign(nextScript(state), { fail, lines })
    if (!hold) return
    // The callback runs at once, so `release` is in place before this command returns and
    // `release-script` can end the wait.
    script.until = new Promise((resolve) => {
      script.release = resolve
    })
  },
  'release-script': (_args: unknown, state: State) => nextScript(state).release?.(),
}
