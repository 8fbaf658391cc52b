/** Stores the files that are attached to an unsent message, so that they come back with its text. */
import { asList } from '@/utils/records'
import { readLargeValue, writeLargeValue } from '@/utils/large-values'

const FILES = 'composer-files:'
/** More is not worth a copy: the user still has the files. */
const MAX_BYTES = 100 * 1024 ** 2

/** Replaces what is stored under the key. */
export function storeFiles(key: string, files: readonly File[]) {
  const bytes = files.reduce((sum, { size }) => sum + size, 0)
  return writeLargeValue(FILES + key, files.length > 0 && bytes <= MAX_BYTES ? [...files] : undefined)
}

export const readKeptFiles = async (key: string) =>
  asList(await readLargeValue(FILES + key)).filter((file) => file instanceof File)
