import { WORKSPACE_ROOT } from '@/utils/workspace-files'

/** The folder of a bot's workspace files. */
export const FILE_MANAGER_ROOT = WORKSPACE_ROOT

/** Makes a path, as users and bots write it, absolute and clean. */
export function normalizeFileManagerPath(path: string): string {
  const given = path.trim()
  const clean = cleanPosixPath(given.startsWith('/') ? given : `${FILE_MANAGER_ROOT}/${given}`)
  return clean === '/' ? FILE_MANAGER_ROOT : clean
}

export function cleanPosixPath(path: string): string {
  const isAbsolute = path.startsWith('/')
  const kept: string[] = []
  for (const segment of path.split('/')) {
    if (segment === '' || segment === '.') continue
    if (segment !== '..') kept.push(segment)
    else if (kept.length > 0 && kept.at(-1) !== '..') kept.pop()
    else if (!isAbsolute) kept.push(segment)
  }
  return (isAbsolute ? '/' : '') + kept.join('/')
}
