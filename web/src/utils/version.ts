type Version = string | null | undefined

export const normalizeVersion = (version: Version) => (version ?? '').trim().replace(/^v/i, '')

/** False for the names of other builds, such as "dev". */
export const isSemverVersion = (version: Version) => /^\d+\.\d+/.test(normalizeVersion(version))

export const formatVersionLabel = (version: Version) =>
  `${isSemverVersion(version) ? 'v' : ''}${normalizeVersion(version)}`
