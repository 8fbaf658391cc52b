/** The calls on a bot's working folders. */
import {
  deleteBotsByBotIdWorkdirsByWorkdirId,
  getBotsByBotIdWorkdirs,
  patchBotsByBotIdWorkdirsByWorkdirId,
  postBotsByBotIdWorkdirs,
} from '@tavro/sdk'
import { madeOnce } from '@/lib/api-error'
import type { Workdir } from '@/store/chat/types'

export interface NewWorkdir {
  name: string
  path: string
  workspaceTargetId?: string
}

export async function fetchWorkdirs(botId: string, includeArchived = false): Promise<Workdir[]> {
  const { data } = await getBotsByBotIdWorkdirs({
    path: { bot_id: botId },
    ...(includeArchived && { query: { include_archived: true } }),
    throwOnError: true,
  })
  return data.workdirs ?? []
}

/** `former` are the folders that the bot has already. */
export function createWorkdir(
  botId: string,
  { name, path, workspaceTargetId }: NewWorkdir,
  former: readonly Workdir[] = [],
): Promise<Workdir> {
  const body = { name, path, workspace_target_id: workspaceTargetId?.trim() || undefined }
  return madeOnce(postBotsByBotIdWorkdirs({ path: { bot_id: botId }, body, throwOnError: true }), {
    former: former.map(({ id }) => id),
    read: () => fetchWorkdirs(botId),
    isSame: (workdir) =>
      workdir.name === name &&
      workdir.path === path &&
      // The server fills in the bot's own computer.
      (!body.workspace_target_id || workdir.workspace_target_id === body.workspace_target_id),
  })
}

export async function renameWorkdir(botId: string, workdirId: string, name: string): Promise<Workdir> {
  const path = { bot_id: botId, workdir_id: workdirId }
  return (await patchBotsByBotIdWorkdirsByWorkdirId({ path, body: { name }, throwOnError: true })).data
}

/** Archives a folder: no new session can work in it, but those that do go on. */
export async function archiveWorkdir(botId: string, workdirId: string): Promise<void> {
  const path = { bot_id: botId, workdir_id: workdirId }
  await deleteBotsByBotIdWorkdirsByWorkdirId({ path, throwOnError: true })
}
