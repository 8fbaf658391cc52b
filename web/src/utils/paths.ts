/** Paths with "/" between their segments, and the names of files. */

/** What follows the last slash; empty for a path that ends in one. */
export const extractFilename = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** The badge of a file's card; empty for names such as "Makefile" or ".env". */
export function fileExtension(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toUpperCase() : ''
}

export const isAtOrBelow = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`)

export const isSettingsPath = (path: string) => isAtOrBelow(path, '/settings')
