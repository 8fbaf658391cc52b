import type { ContainerCreateRequest, ContainerCreateStreamEvent } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, del, get, post } from '../core/route'
import { liveSlice, type State } from '../core/state'
import { type Bot, botOf } from '../world/bots'
import {
  type Container,
  containerOf,
  containerRecord,
  containers,
  DEFAULT_IMAGE,
  findContainer,
  newContainer,
  settledContainerOf,
} from '../world/containers'
import { NORTHWIND } from '../world/teams'
import { dropCopy, emptyWorkspace, hasCopy, restoreCopy, takeCopy } from '../world/workspace-copies'
import { sizingOf } from '../world/workspace-sizes'
import { capabilities } from './ping'

const STEP_MS = 200
const REMOVAL_MS = 1000
const LAYER_BYTES = [29_000_000, 112_000_000]

/** By bot id: the uptime in which a creation began. A restart ends the creation, and so frees the bot. */
const creations = liveSlice(() => new Map<string, AbortSignal>())

/** What the last workspace was built from: the defaults of the next one. */
const rememberedChoices = (bot: Bot) =>
  (bot.metadata.workspace ?? {}) as Omit<ContainerCreateRequest, 'restore_data'>

/** A cloud server attaches a kept disk without being asked. */
const takesKeptData = (state: State, bot: Bot, request: ContainerCreateRequest) =>
  hasCopy(state, bot, 'preserved') && (capabilities(state).cloud_runtime || request.restore_data === true)

function restoreKeptData(state: State, bot: Bot) {
  restoreCopy(state, bot, 'preserved')
  dropCopy(state, bot, 'preserved')
}

function finishCreation(state: State, bot: Bot, request: ContainerCreateRequest, image: string) {
  const gpu = request.gpu ?? rememberedChoices(bot).gpu
  const container = newContainer({ image, devices: gpu?.devices ?? [] })
  const restores = takesKeptData(state, bot, request)
  if (restores) restoreKeptData(state, bot)
  containers(state).set(bot.id, container)
  const sizing = sizingOf(state, bot)
  sizing.applied = sizing.desired
  bot.metadata = { ...bot.metadata, workspace: { image, ...(container.devices.length > 0 && { gpu }) } }
  if (bot.status === 'failed') bot.status = 'ready'
  return { ...containerRecord(bot, container), data_restored: restores }
}

/** The steps of a creation. An image with "missing" in its name cannot be pulled. */
function* creationSteps(
  state: State,
  bot: Bot,
  request: ContainerCreateRequest,
  requestId: string,
): Generator<ContainerCreateStreamEvent> {
  const image = request.image?.trim() || rememberedChoices(bot).image || DEFAULT_IMAGE
  yield { type: capabilities(state).cloud_runtime ? 'pull_delegated' : 'pulling', image }
  if (image.includes('missing')) {
    yield { type: 'error', code: 'workspace.image_not_found', message: 'pull refused', request_id: requestId }
    return
  }
  for (const share of capabilities(state).cloud_runtime ? [] : [0.2, 0.6, 1]) {
    const layers = LAYER_BYTES.map((total, index) => ({
      ref: `layer-${index}`,
      offset: total * share,
      total,
    }))
    yield { type: 'pull_progress', layers }
  }
  yield { type: 'creating' }
  if (takesKeptData(state, bot, request)) yield { type: 'restoring' }
  yield { type: 'complete', container: finishCreation(state, bot, request, image) }
}

const isLast = ({ type }: ContainerCreateStreamEvent) => type === 'complete' || type === 'error'

/** Goes on to its end also when nobody listens any more. */
function runCreation(state: State, bot: Bot, steps: Iterator<ContainerCreateStreamEvent>) {
  const event: ContainerCreateStreamEvent = steps.next().value
  state.publish(`workspace ${bot.id}`, event)
  if (isLast(event)) creations(state).delete(bot.id)
  else state.after(STEP_MS, () => runCreation(state, bot, steps))
}

function finishRemoval(state: State, bot: Bot, container: Container, keepsData: boolean) {
  if (container.failsRemoval) {
    container.failsRemoval = false
    container.removal = { state: 'failed', preserve_data: keepsData, updated_at: new Date().toISOString() }
    return
  }
  if (keepsData) takeCopy(state, bot, 'preserved')
  else dropCopy(state, bot, 'preserved')
  emptyWorkspace(state, bot)
  containers(state).set(bot.id, null)
}

function setRunning(state: State, bot: Bot, running: boolean) {
  const updatedAt = new Date().toISOString()
  Object.assign(settledContainerOf(state, bot), { running, updatedAt, failedRequestId: undefined })
}

export default dataPlane(
  get('/bots/{bot_id}/container', ({ state, bot }) => ({
    ...containerRecord(bot, containerOf(state, bot)),
    has_preserved_data: hasCopy(state, bot, 'preserved'),
  })),

  post('/bots/{bot_id}/container', { needs: 'manage' }, async function* (call) {
    const { state, bot } = call
    const request = call.body()
    if (findContainer(state, bot)) throw new Failure(409, 'workspace.state_changed')
    const events = call.listen<ContainerCreateStreamEvent>(`workspace ${bot.id}`)
    // A second request follows the creation that is under way.
    if (creations(state).get(bot.id) !== state.uptime) {
      creations(state).set(bot.id, state.uptime)
      runCreation(state, bot, creationSteps(state, bot, request, call.requestId))
    }
    for await (const event of events) {
      yield event
      if (isLast(event)) return
    }
  }),

  del('/bots/{bot_id}/container', { needs: 'manage' }, ({ state, bot, query }) => {
    const container = settledContainerOf(state, bot)
    const keepsData = query.get('preserve_data') === 'true'
    container.removal = { state: 'removing', preserve_data: keepsData, updated_at: new Date().toISOString() }
    state.after(REMOVAL_MS, () => finishRemoval(state, bot, container, keepsData))
  }),

  post('/bots/{bot_id}/container/removal/cancel', { needs: 'manage' }, ({ state, bot }) => {
    settledContainerOf(state, bot).removal = undefined
  }),

  post('/bots/{bot_id}/container/start', { needs: 'manage' }, ({ state, bot }) =>
    setRunning(state, bot, true),
  ),
  post('/bots/{bot_id}/container/stop', { needs: 'manage' }, ({ state, bot }) =>
    setRunning(state, bot, false),
  ),

  post('/bots/{bot_id}/container/data/restore', { needs: 'manage' }, ({ state, bot }) => {
    settledContainerOf(state, bot)
    if (!hasCopy(state, bot, 'preserved')) throw new Failure(404, 'workspace_preserved_data_not_found')
    restoreKeptData(state, bot)
  }),
)

export const commands = {
  /** Changes a bot's workspace: `{"bot": "atlas", "legacy": true, "failsRemoval": true}`. */
  workspace({ bot: name, ...changes }: { bot: string } & Partial<Container>, state: State) {
    const bot = botOf(state, NORTHWIND, name)
    if (!bot) throw new Failure(404, 'bot.not_found')
    return Object.assign(containerOf(state, bot), changes)
  },
}
