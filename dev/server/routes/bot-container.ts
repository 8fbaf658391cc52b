/*
 * Serves a bot's workspace container: reading it, building it, starting and stopping it, removing
 * it and bringing back kept data. A build is streamed to the caller by `followBuild`, whoever
 * started it. A removal only marks the container at first; `finishRemoval` does the real work
 * later from a timer, and may leave behind the preserved copy that the restore route needs.
 */
import { paced } from '../chat/pace'
import { Failure } from '../core/failure'
import { dataPlane, del, get, post } from '../core/route'
import type { State } from '../core/state'
import { toolCopies } from '../world/apps/tools'
import { type Bot, botOf } from '../world/bots'
import {
  type Container,
  containerOf,
  containerRecord,
  containers,
  findContainer,
  settledContainerOf,
} from '../world/containers'
import { followBuild, isBuilding, startBuild } from '../world/provisioning'
import { NORTHWIND } from '../world/teams'
import {
  dropCopy,
  emptyWorkspace,
  hasPreservedCopy,
  restoreKeptData,
  takeCopy,
} from '../world/workspace-copies'

const REMOVAL_MS = 2500

/**
 * Ends a removal in one of two ways. `failsRemoval` works once: it is cleared here, so the next
 * attempt goes through, and the failed one leaves container and data untouched.
 */
function finishRemoval(state: State, bot: Bot, container: Container, keepsData: boolean) {
  if (container.failsRemoval) {
    container.failsRemoval = false
    container.removal = { state: 'failed', preserve_data: keepsData, updated_at: new Date().toISOString() }
    return
  }
  // The copy must be taken before the workspace is emptied, or it would hold nothing. Without
  // `keepsData`, a copy preserved by an earlier removal goes too, so a later restore answers 404.
  if (keepsData) takeCopy(state, bot, 'preserved')
  else dropCopy(state, bot, 'preserved')
  emptyWorkspace(state, bot)
  // Tools lie outside /data, so preserved data doesn't hold them.
  toolCopies(state, bot.id).clear()
  // The key stays, with null as its value, so the map still tells a removed container from a bot
  // that has no entry.
  containers(state).set(bot.id, null)
}

function setRunning(state: State, bot: Bot, running: boolean) {
  const updatedAt = new Date().toISOString()
  Object.assign(settledContainerOf(state, bot), { running, updatedAt, failedRequestId: undefined })
}

export default dataPlane(
  get('/bots/{bot_id}/container', ({ state, bot }) => ({
    ...containerRecord(bot, containerOf(state, bot)),
    has_preserved_data: hasPreservedCopy(state, bot),
  })),

  post('/bots/{bot_id}/container', { needs: 'manage' }, async function* (call) {
    const { state, bot } = call
    if (findContainer(state, bot)) throw new Failure(409, 'workspace.state_changed')
    // A second request follows the build that is under way.
    if (bot.status !== 'creating' && !isBuilding(state, bot)) startBuild(state, bot, call.body())
    // Reached both by the request that started the build and by one that found it running, so both
    // get the same stream.
    yield* followBuild(call, bot)
  }),

  del('/bots/{bot_id}/container', { needs: 'manage' }, ({ state, bot, query }) => {
    const container = settledContainerOf(state, bot)
    // Only the exact text `true` keeps the data; a missing parameter or `1` discards it.
    const keepsData = query.get('preserve_data') === 'true'
    container.removal = { state: 'removing', preserve_data: keepsData, updated_at: new Date().toISOString() }
    state.after(paced(state, REMOVAL_MS), () => finishRemoval(state, bot, container, keepsData))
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
    if (!hasPreservedCopy(state, bot)) throw new Failure(404, 'workspace_preserved_data_not_found')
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
