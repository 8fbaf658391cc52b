/*
 * Lists, takes and restores numbered snapshots of a bot's workspace. The state slice holds the
 * records per bot, while the files go into copies named after the version, so record and copy must
 * keep the same number. Reading the list also checks the capability, so the routes answer 501
 * where snapshots are not supported.
 */
import type { ContainerSnapshot } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, get, post } from '../core/route'
import { slice, type State } from '../core/state'
import type { Bot } from '../world/bots'
import { settledContainerOf } from '../world/containers'
import { emptyWorkspace, restoreCopy, takeCopy } from '../world/workspace-copies'
import { capabilities } from './ping'

const snapshots = slice('workspace-snapshots', () => new Map<string, ContainerSnapshot[]>())

function snapshotsOf(state: State, bot: Bot): ContainerSnapshot[] {
  if (!capabilities(state).snapshot_supported) throw new Failure(501, 'workspace_snapshots_unsupported')
  return snapshots(state).get(bot.id) ?? []
}

function takeSnapshot(state: State, bot: Bot, source: 'manual' | 'rollback', displayName?: string) {
  settledContainerOf(state, bot)
  const taken = snapshotsOf(state, bot)
  // Versions count up from 1: with two records the next one is version 3, copied as `snapshot-3`.
  // This relies on records staying in the list once added.
  const version = taken.length + 1
  takeCopy(state, bot, `snapshot-${version}`)
  const snapshot = {
    snapshotter: 'overlayfs',
    runtime_snapshot_name: `${bot.id}-v${version}`,
    name: `${bot.name}-v${version}`,
    display_name: displayName?.trim() || undefined,
    managed: true,
    version,
    source,
    created_at: new Date().toISOString(),
  }
  snapshots(state).set(bot.id, [...taken, snapshot])
}

export default dataPlane(
  get('/bots/{bot_id}/container/snapshots', { needs: 'manage' }, ({ state, bot }) => ({
    snapshots: snapshotsOf(state, bot),
  })),

  post('/bots/{bot_id}/container/snapshots', { needs: 'manage' }, (call) =>
    takeSnapshot(call.state, call.bot, 'manual', call.body().snapshot_name),
  ),

  /** The files as they were become a snapshot first, so that a rollback can be taken back. */
  post('/bots/{bot_id}/container/snapshots/rollback', { needs: 'manage' }, (call) => {
    const { state, bot } = call
    const { version } = call.body()
    // Checked before the new snapshot is taken. With versions 1 and 2, a request for 3 must fail
    // here, not match the snapshot this call is about to add.
    if (!snapshotsOf(state, bot).some((snapshot) => snapshot.version === version)) {
      throw new Failure(400, 'workspace_snapshot_version_invalid')
    }
    takeSnapshot(state, bot, 'rollback')
    emptyWorkspace(state, bot)
    restoreCopy(state, bot, `snapshot-${version}`)
  }),
)
