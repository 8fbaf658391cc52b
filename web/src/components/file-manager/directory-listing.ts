/** Lists the folders of one place where a bot works, for the directory picker. */
import { getBotsByBotIdWorkdirsDirectories } from '@tavro/sdk'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorStatus, UserFacingError } from '@/lib/api-error'
import { compareFileNames } from '@/utils/workspace-files'

export type PickerDirectory = { name: string; path: string }
export type DirectoryListing = { path: string; directories: PickerDirectory[] }

const FAILURE_TEXTS = new Map<number | undefined, string>([
  [403, 'browseForbidden'],
  [503, 'browseUnreachable'],
])

/** Without a path the server starts at the target's default folder. Hidden folders are left out. */
export async function listDirectories(
  botId: string,
  targetId: string,
  path: string,
): Promise<DirectoryListing> {
  const { data } = await getBotsByBotIdWorkdirsDirectories({
    path: { bot_id: botId },
    query: { workspace_target_id: targetId, path: path || undefined },
    throwOnError: true,
  }).catch((error: unknown) => {
    const text = FAILURE_TEXTS.get(apiErrorStatus(error)) ?? 'browseFailed'
    throw new UserFacingError(renderI18nMessage(`bots.folders.form.${text}`))
  })
  const directories = (data.directories ?? [])
    .map((entry) => ({ name: entry.name ?? '', path: entry.path ?? '' }))
    .filter((entry) => entry.name.trim() && entry.path && !entry.name.startsWith('.'))
    .sort((a, b) => compareFileNames(a.name, b.name))
  return { path: data.path || path, directories }
}
