/** Copies of a workspace's files that outlive a change: kept data and snapshots. They lie beside the workspaces. */
import { cpSync, existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { State } from '../core/state'
import type { Bot } from './bots'
import { copiesFolder, workspaceFolder } from './workspace'

export type CopyName = 'preserved' | `snapshot-${number}`

const copyFolder = (state: State, bot: Bot, name: CopyName) => join(copiesFolder(state), bot.id, name)
const copyTree = (from: string, to: string) => cpSync(from, to, { recursive: true, verbatimSymlinks: true })
const removeTree = (path: string) => rmSync(path, { recursive: true, force: true })

export const hasPreservedCopy = (state: State, bot: Bot) => existsSync(copyFolder(state, bot, 'preserved'))
export const dropCopy = (state: State, bot: Bot, name: CopyName) => removeTree(copyFolder(state, bot, name))

export function takeCopy(state: State, bot: Bot, name: CopyName) {
  dropCopy(state, bot, name)
  copyTree(workspaceFolder(state, bot), copyFolder(state, bot, name))
}

/** Writes the copy over the workspace; files that the copy lacks stay. */
export function restoreCopy(state: State, bot: Bot, name: CopyName) {
  copyTree(copyFolder(state, bot, name), workspaceFolder(state, bot))
}

export function restoreKeptData(state: State, bot: Bot) {
  restoreCopy(state, bot, 'preserved')
  dropCopy(state, bot, 'preserved')
}

/** The folder itself stays: without it the workspace would get its first files again. */
export function emptyWorkspace(state: State, bot: Bot) {
  const folder = workspaceFolder(state, bot)
  for (const name of readdirSync(folder)) removeTree(join(folder, name))
}
