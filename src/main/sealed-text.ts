import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeOwnerFile } from './json-file'
import type { Platform } from './platform'

/**
 * One secret text. Where the system can encrypt it, it also survives a restart. `name` says in the log what
 * could not be kept.
 */
export function createSealedText({ userDataFolder, secureStorage }: Platform, file: string, name: string) {
  const path = join(userDataFolder, file)
  const encryption = () => (secureStorage?.isAvailable() ? secureStorage : undefined)
  let text: string | undefined

  return {
    save(value: string) {
      text = value
      try {
        const sealed = encryption()?.encrypt(value)
        if (sealed) writeOwnerFile(path, sealed)
      } catch (error) {
        console.error(`failed to persist ${name}`, error)
      }
    },
    load(): string | undefined {
      if (text !== undefined) return text
      try {
        const sealed = readFileSync(path)
        text = encryption()?.decrypt(sealed)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
          console.error(`failed to restore ${name}`, error)
      }
      return text
    },
    clear() {
      text = undefined
      try {
        rmSync(path, { force: true })
      } catch (error) {
        console.error(`failed to clear ${name}`, error)
      }
    },
  }
}
