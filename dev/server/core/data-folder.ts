import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export const randomPassword = () => randomBytes(12).toString('base64url')

/** Opens the folder that holds a server's data between starts. Other users of the computer can't read it. */
export function openDataFolder(folder: string) {
  mkdirSync(folder, { recursive: true })
  chmodSync(folder, 0o700)
  return {
    files: join(folder, 'workspaces'),
    snapshot: join(folder, 'state.json'),
    password: keptPassword(join(folder, 'password')),
  }
}

function keptPassword(file: string) {
  const kept = existsSync(file) ? readFileSync(file, 'utf8').trim() : ''
  if (kept) return kept
  const password = randomPassword()
  writeFileSync(file, `${password}\n`, { mode: 0o600 })
  return password
}
