/** The sections of a bot's backup, and what is chosen for each. The server writes and reads the archive itself. */
import type { BackupSection } from '@tavro/sdk'

export const EXPORT_SECTIONS = [
  'settings',
  'models',
  'acl',
  'channels',
  'mcp',
  'schedules',
  'history',
  'assets',
  'workspace',
] as const

export type SectionKey = (typeof EXPORT_SECTIONS)[number]
export type SectionChoice = 'skip' | 'merge' | 'replace'
/** A section without an entry is skipped. */
export type SectionChoices = Partial<Record<SectionKey | 'profile', SectionChoice>>

export interface BackupSectionItem {
  key: SectionKey
  count: number
  /** The count in the bot that is to be overwritten. */
  targetCount: number
  conflict: boolean
  sensitive: boolean
  items: string[]
  available: boolean
}

/** Every section, in the fixed order, whether or not the server named it. */
export function sectionItems(
  sections: readonly BackupSection[] | undefined,
  hasContent: (count: number) => boolean,
) {
  return EXPORT_SECTIONS.map((key): BackupSectionItem => {
    const given = sections?.find((section) => section.key === key)
    const count = given?.count ?? 0
    return {
      key,
      count,
      targetCount: given?.target_count ?? 0,
      conflict: !!given?.conflict,
      sensitive: !!given?.sensitive,
      items: given?.items ?? [],
      available: hasContent(count),
    }
  })
}

/** Merges all sections with content, also those of a newer server that have no card here. */
export const mergeAll = (
  sections: readonly BackupSection[] | undefined,
  hasContent: (count: number) => boolean,
): SectionChoices =>
  Object.fromEntries(
    (sections ?? [])
      .filter(({ key, count }) => key && hasContent(count ?? 0))
      .map(({ key }) => [key, 'merge']),
  )

export const isChosen = (choices: SectionChoices, key: SectionKey) => (choices[key] ?? 'skip') !== 'skip'

export const strategyOptions = (key: SectionKey): SectionChoice[] =>
  key === 'settings' || key === 'workspace' ? ['skip', 'merge'] : ['skip', 'merge', 'replace']

export function backupFilename(botId: string, botName: string | undefined, time: Date): string {
  const name = (botName?.trim() || botId).replace(/[^\w-]+/g, '-').replace(/^-+|-+$/g, '') || botId
  return `bot-${name}-${time.toISOString().replaceAll(':', '-')}.tavro.zip`
}
