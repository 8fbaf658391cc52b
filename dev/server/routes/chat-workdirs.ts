/*
 * Manages the working folders that a bot's sessions can run in, and the branch chosen for each.
 * Paths from clients pass through folderOf, which turns them into a workspace path and checks the
 * folder behind it. Entries are changed in place in the map that workdirs(state) returns, and a
 * branch can't be switched while a run is active in the folder.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { posix } from 'node:path'
import { activeRun } from '../chat/run'
import { type StoredWorkdir, workdirOf, workdirRecord, workdirs } from '../chat/workdirs'
import { Failure, invalidField } from '../core/failure'
import { dataPlane, del, get, patch, post } from '../core/route'
import type { Call } from '../core/call'
import { chats } from '../world/chats'
import { WORKSPACE_ROOT, workspacePath } from '../world/workspace'

/** A folder of the workspace that exists. */
function folderOf({ state, bot }: Call, path: string) {
  // Relative paths start at the workspace root, an absolute one replaces it, and dot segments are
  // folded, so "a/../b" becomes "b" under the root.
  const folder = posix.resolve(WORKSPACE_ROOT, path)
  const real = workspacePath(state, bot, folder)
  // statSync throws for a missing path, so existence is tested first.
  if (!existsSync(real) || !statSync(real).isDirectory()) {
    throw invalidField('path')
  }
  // The folder is the path to store and show to clients; real is where the server reads it.
  return { folder, real }
}

/**
 * Only active runs count: an idle chat that uses the folder doesn't block a switch.
 */
function isInUse({ state }: Call, workdirId: string) {
  return [...chats(state).values()].some(
    ({ record }) => record.workdir_id === workdirId && activeRun(state, record.id),
  )
}

export default dataPlane(
  get('/bots/{bot_id}/workdirs', ({ state, bot, query }) => {
    const withArchived = query.get('include_archived') === 'true'
    const found = [...workdirs(state).values()].filter(
      ({ botId, archived }) => botId === bot.id && (withArchived || !archived),
    )
    return { workdirs: found.map(workdirRecord) }
  }),

  post('/bots/{bot_id}/workdirs', { needs: 'workspace_write' }, (call) => {
    const { state, bot } = call
    const { name, path, workspace_target_id } = call.body('name', 'path')
    const { folder } = folderOf(call, path)
    // The branch list starts empty, and until it is filled each switch for this workdir ends in
    // 404.
    const workdir: StoredWorkdir = {
      id: randomUUID(),
      botId: bot.id,
      name,
      path: folder,
      targetId: workspace_target_id || 'native',
      archived: false,
      branch: '',
      branches: [],
    }
    workdirs(state).set(workdir.id, workdir)
    return workdirRecord(workdir)
  }),

  get('/bots/{bot_id}/workdirs/directories', (call) => {
    const { folder, real } = folderOf(call, call.query.get('path') ?? '')
    // Entries are judged without following links, so a symbolic link to a folder is left out.
    const folders = readdirSync(real, { withFileTypes: true }).filter((entry) => entry.isDirectory())
    return {
      path: folder,
      directories: folders.map(({ name }) => ({ name, path: posix.join(folder, name) })),
    }
  }),

  patch('/bots/{bot_id}/workdirs/{workdir_id}', { needs: 'workspace_write' }, (call) => {
    const workdir = workdirOf(call.state, call.bot, call.params.workdir_id)
    workdir.name = call.body('name').name.trim()
    return workdirRecord(workdir)
  }),

  del('/bots/{bot_id}/workdirs/{workdir_id}', { needs: 'workspace_write' }, ({ state, bot, params }) => {
    // The entry is only marked, so its id still resolves in the map and include_archived=true
    // lists it.
    workdirOf(state, bot, params.workdir_id).archived = true
  }),

  get('/bots/{bot_id}/workdirs/{workdir_id}/git-branch', (call) => {
    const { id, branch, branches } = workdirOf(call.state, call.bot, call.params.workdir_id)
    return { branch, branches, busy: isInUse(call, id) }
  }),

  post('/bots/{bot_id}/workdirs/{workdir_id}/git-branch', { needs: 'workspace_exec' }, (call) => {
    const workdir = workdirOf(call.state, call.bot, call.params.workdir_id)
    const { branch } = call.body<{ branch: string }>('branch')
    if (!workdir.branches.includes(branch)) throw new Failure(404, 'workdir.git_branch_unavailable')
    // Nothing is awaited between this check and the change, so no run can begin in between, and
    // busy can be answered as false.
    if (isInUse(call, workdir.id)) throw new Failure(409, 'workdir.git_busy')
    workdir.branch = branch
    return { branch, branches: workdir.branches, busy: false }
  }),
)
