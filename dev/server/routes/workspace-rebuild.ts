/*
 * Replaces a bot's cloud workspace in steps: a request is stored, becomes ready after a short
 * wait, and is then activated or cancelled by a further call. Nothing runs in the background. The
 * state is worked out from the outcome and the clock whenever it is read, and the workspace is
 * only touched on activation. Afterwards a cleanup call clears the mark that the source is
 * retained.
 */
import { randomUUID } from 'node:crypto'
import type { WorkspaceRebuild } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, get, post } from '../core/route'
import { slice, type State } from '../core/state'
import type { Bot } from '../world/bots'
import { containers, findContainer, newContainer } from '../world/containers'
import { emptyWorkspace } from '../world/workspace-copies'
import { checkCloudSize, COMPUTER_CLASSES, type Size, sizingOf } from '../world/workspace-sizes'
import { capabilities } from './ping'

const PROVIDER = 'eu-central'
const PREPARE_MS = 2000

interface Rebuild {
  id: string
  requestId: string
  size: Size
  readyAt: number
  /**
   * Absent while the rebuild is open. The routes set it once, and it then overrides the clock in
   * stateOf.
   */
  outcome?: 'SUCCEEDED' | 'CANCELLED'
  isSourceRetained: boolean
}

/** Keyed by bot id, newest first. */
const rebuilds = slice('workspace-rebuilds', () => new Map<string, Rebuild[]>())
/**
 * A bot without rebuilds gives an empty list that isn't stored, so adding one must go through the
 * map.
 */
const rebuildsOf = (state: State, bot: Bot) => rebuilds(state).get(bot.id) ?? []

const stateOf = ({ outcome, readyAt }: Rebuild) => outcome ?? (Date.now() < readyAt ? 'PREPARING' : 'READY')
const rebuildRecord = (rebuild?: Rebuild): WorkspaceRebuild =>
  rebuild
    ? { rebuild_id: rebuild.id, state: stateOf(rebuild), source_retained: rebuild.isSourceRetained }
    : {}

const canRebuild = (state: State, bot: Bot) =>
  capabilities(state).cloud_runtime && findContainer(state, bot) !== undefined

/**
 * Puts an empty workspace and a new container in place, then makes the rebuild's size both desired
 * and applied, so no size change is left pending.
 */
function activate(state: State, bot: Bot, rebuild: Rebuild) {
  emptyWorkspace(state, bot)
  containers(state).set(bot.id, newContainer())
  Object.assign(sizingOf(state, bot), { desired: rebuild.size, applied: rebuild.size })
  rebuild.outcome = 'SUCCEEDED'
  rebuild.isSourceRetained = true
}

export default dataPlane(
  get('/bots/{bot_id}/container/rebuild', { needs: 'manage' }, ({ state, bot }) =>
    rebuildRecord(rebuildsOf(state, bot)[0]),
  ),

  get('/bots/{bot_id}/container/rebuild/options', { needs: 'manage' }, ({ state, bot }) => ({
    available: canRebuild(state, bot),
    targets: [{ provider_id: PROVIDER, classes: COMPUTER_CLASSES.map(({ code, name }) => ({ code, name })) }],
  })),

  post('/bots/{bot_id}/container/rebuild', { needs: 'manage' }, (call) => {
    const { state, team, bot } = call
    const { request_id, target_provider_id, class_code, volume_capacity_bytes } = call.body('request_id')
    const earlier = rebuildsOf(state, bot)
    const repeated = earlier.find(({ requestId }) => requestId === request_id)
    // A repeated request id gets its rebuild back before any other check, so a retry succeeds even
    // while that rebuild is open and would otherwise conflict with itself.
    if (repeated) return rebuildRecord(repeated)

    if (!canRebuild(state, bot)) throw new Failure(400, 'workspace_rebuild.unsupported')
    // A rebuild that is ready but not yet activated still counts as open, so it must be activated
    // or cancelled before another can start.
    if (earlier.some(({ outcome }) => !outcome)) throw new Failure(409, 'workspace_rebuild.conflict')
    // Written as a negated comparison so that a missing capacity is refused too: undefined > 0 is
    // false.
    if (target_provider_id !== PROVIDER || !(volume_capacity_bytes > 0)) {
      throw new Failure(400, 'workspace_rebuild.request_invalid')
    }
    const offer = COMPUTER_CLASSES.find(({ code }) => code === class_code)
    if (!offer) throw new Failure(403, 'workspace_rebuild.class_denied')
    const { cpu_millicores = 0, memory_bytes = 0 } = offer
    const size = { cpu_millicores, memory_bytes, storage_bytes: volume_capacity_bytes }
    // The size is checked before the rebuild is stored, so a refusal leaves no open entry to block
    // the next try.
    checkCloudSize(state, team, size, bot)

    const rebuild = {
      id: randomUUID(),
      requestId: request_id,
      size,
      readyAt: Date.now() + PREPARE_MS,
      isSourceRetained: false,
    }
    // The new one goes in front, because the first route reports the entry at index 0 as the
    // current rebuild.
    rebuilds(state).set(bot.id, [rebuild, ...earlier])
    return rebuildRecord(rebuild)
  }),

  post('/bots/{bot_id}/container/rebuild/actions', { needs: 'manage' }, (call) => {
    const { state, bot } = call
    const { rebuild_id, action } = call.body('rebuild_id', 'action')
    const rebuild = rebuildsOf(state, bot).find(({ id }) => id === rebuild_id)
    if (!rebuild) throw new Failure(404, 'workspace_rebuild.not_found')
    // An action that doesn't fit the present state falls through to the 409 at the end. Activating
    // after one second is too early, cancelling works before and after readiness but not once
    // there is an outcome, and cleanup works once.
    if (action === 'activate' && stateOf(rebuild) === 'READY') activate(state, bot, rebuild)
    else if (action === 'cancel' && !rebuild.outcome) rebuild.outcome = 'CANCELLED'
    else if (action === 'cleanup' && rebuild.isSourceRetained) rebuild.isSourceRetained = false
    else throw new Failure(409, 'workspace_rebuild.conflict')
    return rebuildRecord(rebuild)
  }),
)
