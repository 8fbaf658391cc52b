/** Reads and writes the real files behind a workspace, and reports failures with the API's codes. */
import { mkdirSync, readFileSync, type Stats, statSync, writeFileSync } from 'node:fs'
import { dirname, posix } from 'node:path'
import type { ContainerFileEntry } from '@tavro/sdk'
import { sha256 } from '../core/codes'
import { Failure, invalidField } from '../core/failure'

export const notFound = () => new Failure(404, 'workspace_file.not_found')
export const alreadyExists = () => new Failure(409, 'workspace_file.already_exists')
export const invalidPath = () => invalidField('path')

const REFUSALS: Record<string, () => Failure> = {
  ENOENT: notFound,
  ENOTDIR: notFound,
  EEXIST: alreadyExists,
  EISDIR: alreadyExists,
  ENOTEMPTY: () => new Failure(409, 'http.conflict'),
  EINVAL: invalidPath,
  ENAMETOOLONG: invalidPath,
  EACCES: () => new Failure(403, 'http.forbidden'),
}

export async function onDisk<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    throw REFUSALS[(error as NodeJS.ErrnoException).code ?? '']?.() ?? error
  }
}

export const entryOf = (path: string, stats: Stats): ContainerFileEntry => ({
  path,
  name: posix.basename(path),
  isDir: stats.isDirectory(),
  size: stats.isDirectory() ? 0 : stats.size,
  modTime: stats.mtime.toISOString(),
  mode: (stats.mode & 0o777).toString(8).padStart(4, '0'),
})

/** Reads only a plain file: a pipe that was made in the terminal would stop the whole server. */
export function readFile(file: string): Buffer {
  if (!statSync(file).isFile()) throw invalidPath()
  return readFileSync(file)
}

export function writeFile(file: string, content: string | Uint8Array) {
  mkdirSync(dirname(file), { recursive: true })
  if (statSync(file, { throwIfNoEntry: false })?.isFile() === false) throw alreadyExists()
  writeFileSync(file, content)
}

/** Computed from the content, so that it also changes when the terminal or the bot writes the file. */
export const revisionOf = (content: string | Uint8Array) => sha256(content).slice(0, 24)
