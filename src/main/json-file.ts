import { chmodSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** Replaces the file as a whole, so that a crash leaves the old or the new content. Only the owner may read it. */
export function writeJsonFile(path: string, value: unknown, indent = 0) {
  const text = JSON.stringify(value, null, indent)
  writeOwnerFile(path, indent ? `${text}\n` : text)
}

export function writeOwnerFile(path: string, content: string | Uint8Array) {
  const temporary = `${path}.tmp`
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  writeFileSync(temporary, content, { mode: 0o600 })
  // A temporary file left by an interrupted write keeps its old mode.
  chmodSync(temporary, 0o600)
  renameSync(temporary, path)
}

/** The parsed content, undefined for a missing file. Throws for one that can't be read or parsed. */
export function readJsonFile(path: string): unknown {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
  return JSON.parse(text)
}
