import { existsSync, lstatSync, mkdirSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, posix, sep } from 'node:path'
import { Failure, invalidField } from '../core/failure'
import type { State } from '../core/state'
import { workspaceFiles } from '../seed/files'
import { type Bot, botIds, bots } from './bots'
import { containers } from './containers'

/** The path of a workspace's root, as bots and screens see it. */
export const WORKSPACE_ROOT = '/data'

/** The real folder behind a bot's `/data`, with its first files at first use. */
export function workspaceFolder({ options }: State, bot: Bot): string {
  const folder = join(options.files, bot.id)
  if (existsSync(folder)) return folder
  mkdirSync(folder, { recursive: true })
  for (const [path, content] of Object.entries(workspaceFiles[bot.name] ?? {})) {
    const file = join(folder, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, content)
  }
  return folder
}

export const copiesFolder = ({ options }: State) => join(options.files, 'copies')

/** Deletes all workspaces. Each gets its first files again when it is next used. */
export function removeWorkspaces(state: State) {
  rmSync(copiesFolder(state), { recursive: true, force: true })
  // A seeded bot that was deleted is no longer listed, but comes back under the same id.
  const ids = new Set([...bots(state).keys(), ...Object.values(botIds)])
  for (const id of ids) rmSync(join(state.options.files, id), { recursive: true, force: true })
}

const outside = () => invalidField('path')

/**
 * Refuses a file that lies outside the folder because of a link. For a file that doesn't exist yet, its folder counts.
 */
function keepInside(folder: string, file: string) {
  let known = file
  while (!existsSync(known)) {
    // A link to nowhere: a write through it would create its target, wherever that is.
    if (existsSync(dirname(known)) && isLink(known)) throw outside()
    known = dirname(known)
  }
  if (!(realpathSync(known) + sep).startsWith(realpathSync(folder) + sep)) throw outside()
}

const isLink = (file: string) =>
  statSync(dirname(file)).isDirectory() && lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()

/**
 * The real file behind `/data/...`; a path that leads out of the workspace, by ".." or by a link, is refused. With
 * `follow: false` a link at the end of the path is meant itself, as when it is renamed or deleted.
 */
export function workspacePath(state: State, bot: Bot, path: string, { follow = true } = {}): string {
  if (containers(state).get(bot.id) === null) throw new Failure(404, 'workspace_not_found')
  const wanted = posix.resolve(WORKSPACE_ROOT, path)
  const inside = wanted === WORKSPACE_ROOT || wanted.startsWith(`${WORKSPACE_ROOT}/`)
  if (!inside || wanted.includes('\0')) throw outside()
  const folder = workspaceFolder(state, bot)
  const file = join(folder, wanted.slice(WORKSPACE_ROOT.length))
  keepInside(folder, follow || file === folder ? file : dirname(file))
  return file
}
