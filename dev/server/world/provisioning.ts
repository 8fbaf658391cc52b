/** Builds a bot's workspace in steps. The work goes on whether or not anybody listens. */
import type { ContainerCreateStreamEvent } from '@tavro/sdk'
import { paced } from '../chat/pace'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { liveSlice, type State } from '../core/state'
import { capabilities } from '../routes/ping'
import type { Bot } from './bots'

const STEP_MS = 350
const MIB = 1024 ** 2
const IMAGE = 'tavro/workspace:2.14'
const LAYER_SIZES = [31 * MIB, 212 * MIB, 96 * MIB]

interface Build {
  events: ContainerCreateStreamEvent[]
  failure?: Failure
}

/** By bot id: the latest build. A restart of the server ends them. */
const builds = liveSlice(() => new Map<string, Build>())

/** For tests: the next build fails with this code. */
export const nextBuild = liveSlice<{ failWith?: string }>(() => ({}))

const topicOf = (bot: Bot) => `workspace build ${bot.id}`

function steps(state: State): ContainerCreateStreamEvent[] {
  if (capabilities(state).cloud_runtime)
    return [{ type: 'pull_delegated', image: IMAGE }, { type: 'creating' }]
  const pulled = (share: number): ContainerCreateStreamEvent => ({
    type: 'pull_progress',
    layers: LAYER_SIZES.map((total, index) => ({
      ref: `layer-${index}`,
      total,
      offset: Math.round(total * share),
    })),
  })
  return [{ type: 'pulling', image: IMAGE }, ...[0.18, 0.47, 0.81, 1].map(pulled), { type: 'creating' }]
}

export function startBuild(state: State, bot: Bot) {
  const build: Build = { events: [] }
  const { failWith } = nextBuild(state)
  const remaining = steps(state)
  nextBuild(state).failWith = undefined
  builds(state).set(bot.id, build)
  bot.status = 'creating'

  function advance() {
    // Deleted meanwhile.
    if (bot.status !== 'creating') build.failure = new Failure(410, 'bot.create_request_deleted')
    else if (remaining.length > 0) {
      build.events.push(...remaining.splice(0, 1))
      state.after(paced(state, STEP_MS), advance)
    } else if (failWith) {
      bot.status = 'failed'
      build.failure = new Failure(502, failWith)
    } else {
      bot.status = 'ready'
      build.events.push({ type: 'complete', container: { data_restored: false } })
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
