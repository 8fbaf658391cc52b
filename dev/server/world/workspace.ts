import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join, posix } from 'node:path'
import { Failure } from '../core/failure'
import type { State } from '../core/state'
import { workspaceFiles } from '../seed/files'
import type { Bot } from './bots'

/** What bots and screens call the root of a workspace. */
export const WORKSPACE_ROOT = '/data'

/** The real folder behind a bot's `/data`, with its first files at first use. */
function workspaceFolder({ options }: State, bot: Bot): string {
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

/** The real file behind `/data/...`; a path that leads out of the workspace is refused. */
export function workspacePath(state: State, bot: Bot, path: string): string {
  const wanted = posix.resolve(WORKSPACE_ROOT, path)
  const inside = wanted === WORKSPACE_ROOT || wanted.startsWith(`${WORKSPACE_ROOT}/`)
  if (!inside || wanted.includes('\0')) throw new Failure(400, 'request.field_invalid', { field: 'path' })
  return join(workspaceFolder(state, bot), wanted.slice(WORKSPACE_ROOT.length))
}
