import { join } from 'node:path'
import { asRecord, isRecord, type OpenRecord } from '../shared/records'
import { readJsonFile, writeJsonFile } from './json-file'
import type { Shell } from './shell'

/**
 * Keeps the page's preferences outside the browser's storage, which can be damaged as a whole. A call without any answers
 * the kept ones.
 */
export function registerPreferenceCopy({ platform, channels }: Shell) {
  const path = join(platform.userDataFolder, 'page-preferences.json')

  channels.handle('desktop:keep-preferences', (_window, preferences): OpenRecord => {
    try {
      if (!isRecord(preferences)) return asRecord(readJsonFile(path))
      writeJsonFile(path, preferences)
    } catch (error) {
      console.error('[preferences] the copy could not be used', error)
    }
    return {}
  })
}
