/** Builds a bot's workspace in steps. The work goes on even if no client follows it. */
import type { ContainerCreateRequest, ContainerCreateStreamEvent } from '@tavro/sdk'
import { paced } from '../chat/pace'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { liveSlice, type State } from '../core/state'
import { capabilities } from '../routes/ping'
import type { Bot } from './bots'
import { containerRecord, containers, DEFAULT_IMAGE, newContainer } from './containers'
import { hasPreservedCopy, restoreKeptData } from './workspace-copies'
import { sizingOf } from './workspace-sizes'

const STEP_MS = 350
const MIB = 1024 ** 2
const LAYER_SIZES = [31 * MIB, 212 * MIB, 96 * MIB]

interface Build {
  events: ContainerCreateStreamEvent[]
  failure?: Failure
  /** Aborts when the server restarts, and the build with it. */
  uptime: AbortSignal
}

/** The latest build of each bot's workspace, keyed by bot id. A restart of the server ends them. */
const builds = liveSlice(() => new Map<string, Build>())

/** For tests: the next build fails with this code. */
export const nextBuild = liveSlice<{ failWith?: string }>(() => ({}))

const topicOf = (bot: Bot) => `workspace build ${bot.id}`

function steps(state: State, image: string): ContainerCreateStreamEvent[] {
  if (capabilities(state).cloud_runtime) return [{ type: 'pull_delegated', image }, { type: 'creating' }]
  const pulled = (share: number): ContainerCreateStreamEvent => ({
    type: 'pull_progress',
    layers: LAYER_SIZES.map((total, index) => ({
      ref: `layer-${index}`,
      total,
      offset: Math.round(total * share),
    })),
  })
  return [{ type: 'pulling', image }, ...[0.18, 0.47, 0.81, 1].map(pulled), { type: 'creating' }]
}

export function isBuilding(state: State, bot: Bot): boolean {
  const build = builds(state).get(bot.id)
  return !!build && !build.uptime.aborted && !build.failure && build.events.at(-1)?.type !== 'complete'
}

/** Completes a request from the bot's last workspace. A cloud server always attaches a kept disk. */
function planBuild(state: State, bot: Bot, request: ContainerCreateRequest) {
  const remembered = (bot.metadata.workspace ?? {}) as ContainerCreateRequest
  const wantsKeptData = capabilities(state).cloud_runtime || request.restore_data === true
  return {
    image: request.image?.trim() || remembered.image || DEFAULT_IMAGE,
    devices: (request.gpu ?? remembered.gpu)?.devices ?? [],
    restores: wantsKeptData && hasPreservedCopy(state, bot),
  }
}

function finishBuild(state: State, bot: Bot, { image, devices, restores }: ReturnType<typeof planBuild>) {
  const container = newContainer({ image, devices })
  containers(state).set(bot.id, container)
  if (restores) restoreKeptData(state, bot)
  const sizing = sizingOf(state, bot)
  sizing.applied = sizing.desired
  bot.metadata = { ...bot.metadata, workspace: { image, ...(devices.length > 0 && { gpu: { devices } }) } }
  bot.status = 'ready'
  return { ...containerRecord(bot, container), data_restored: restores }
}

/** Starts to build a workspace. An image with "missing" in its name cannot be pulled. */
export function startBuild(state: State, bot: Bot, request: ContainerCreateRequest = {}) {
  const build: Build = { events: [], uptime: state.uptime }
  const plan = planBuild(state, bot, request)
  const failWith = plan.image.includes('missing') ? 'workspace.image_not_found' : nextBuild(state).failWith
  const remaining = steps(state, plan.image)
  if (plan.restores) remaining.push({ type: 'restoring' })
  nextBuild(state).failWith = undefined
  builds(state).set(bot.id, build)
  // A bot is "failed" only when its first workspace could not be built. This build tries that again.
  if (bot.status === 'failed') bot.status = 'creating'

  function advance() {
    // The bot was deleted meanwhile.
    if (bot.status === 'deleting') build.failure = new Failure(410, 'bot.create_request_deleted')
    else if (remaining.length > 0) {
      build.events.push(...remaining.splice(0, 1))
      state.after(paced(state, STEP_MS), advance)
    } else if (failWith) {
      if (bot.status === 'creating') Object.assign(bot, { status: 'failed', setupError: failWith })
      build.failure = new Failure(502, failWith)
    } else {
      build.events.push({ type: 'complete', container: finishBuild(state, bot, plan) })
    }
    state.publish(topicOf(bot), {})
  }
  state.after(paced(state, STEP_MS), advance)
}

/** The events of the bot's latest build from its start; ends when the workspace exists, throws when it failed. */
export async function* followBuild(call: Pick<Call, 'state' | 'listen'>, bot: Bot) {
  const changes = call.listen(topicOf(bot))
  const build = builds(call.state).get(bot.id)
  if (!build && bot.status !== 'ready') throw new Failure(502, 'workspace_setup_failed')
  for (let sent = 0; build;) {
    const event = build.events[sent]
    if (event) {
      sent += 1
      yield event
      if (event.type === 'complete') return
    } else if (build.failure) throw build.failure
    else if ((await changes.next()).done) return
  }
}
