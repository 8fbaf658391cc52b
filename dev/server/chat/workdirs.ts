/*
 * Keeps the folders that chats can run in, as a map by id in the server's state, filled with three
 * at first. `workdirOf` finds a folder for its own bot, `usableWorkdir` adds the check for new
 * chats, and `workdirRecord` turns a folder into its snake_case form.
 */
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import { stableId } from '../seed/sections'
import { type Bot, botIds } from '../world/bots'

/** A named folder in which chats of a bot run. */
export interface StoredWorkdir {
  id: string
  botId: string
  name: string
  path: string
  targetId: string
  archived: boolean
  /** The current branch and the others, where the folder is a Git checkout. */
  branch: string
  branches: string[]
}

/**
 * The id derives from bot and path, so two entries with the same pair would share one map key. The
 * first branch counts as the current one: `main` for Harbour, an empty text for Tests.
 */
const seeded = (
  bot: keyof typeof botIds,
  name: string,
  path: string,
  branches: string[] = [],
): StoredWorkdir => ({
  id: stableId(`${bot} ${path}`),
  botId: botIds[bot],
  name,
  path,
  targetId: 'native',
  archived: false,
  branch: branches[0] ?? '',
  branches,
})

export const workdirs = slice(
  'workdirs',
  () =>
    new Map(
      [
        seeded('atlas', 'Harbour', '/data/harbour', ['main', 'lines-for-berths', 'release-4.2']),
        seeded('atlas', 'Tests', '/data/harbour/test'),
        seeded('mira', 'Mails', '/data/mails'),
      ].map((workdir) => [workdir.id, workdir]),
    ),
)

/**
 * The branches are left out here, and the kind follows from the target id: `native` stays native,
 * anything else is remote.
 */
export const workdirRecord = ({ id, botId, name, path, targetId, archived }: StoredWorkdir) => ({
  id,
  bot_id: botId,
  name,
  path,
  workspace_target_id: targetId,
  target_kind: targetId === 'native' ? 'native' : 'remote',
  archived,
})

export function workdirOf(state: State, bot: Bot, id: string): StoredWorkdir {
  const workdir = workdirs(state).get(id)
  // A missing folder and one of another bot give the same 404, so the answer does not reveal that
  // the id exists elsewhere.
  if (workdir?.botId !== bot.id) throw new Failure(404, 'workdir.not_found')
  return workdir
}

/** The folder, when a new chat may run in it. */
export function usableWorkdir(state: State, bot: Bot, id: string): StoredWorkdir {
  const workdir = workdirOf(state, bot, id)
  // An archived folder can still be looked up through `workdirOf`; only its use for a new chat is
  // refused.
  if (workdir.archived) throw new Failure(409, 'workdir.archived')
  return workdir
}
