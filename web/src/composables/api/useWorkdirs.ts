/** The calls on a bot's working folders. */
import {
  deleteBotsByBotIdWorkdirsByWorkdirId,
  getBotsByBotIdWorkdirs,
  patchBotsByBotIdWorkdirsByWorkdirId,
  postBotsByBotIdWorkdirs,
} from '@tavro/sdk'
import { deletedOrGone, repeatIfUnanswered } from '@/lib/api-error'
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

export async function createWorkdir(
  botId: string,
  { name, path, workspaceTargetId }: NewWorkdir,
): Promise<Workdir> {
  const { data } = await postBotsByBotIdWorkdirs({
    path: { bot_id: botId },
    body: { name, path, workspace_target_id: workspaceTargetId?.trim() || undefined },
    throwOnError: true,
  })
  return data
}

export async function renameWorkdir(botId: string, workdirId: string, name: string): Promise<Workdir> {
  const { data } = await patchBotsByBotIdWorkdirsByWorkdirId({
    path: { bot_id: botId, workdir_id: workdirId },
    body: { name },
    throwOnError: true,
  })
  return data
}

/** Archives a folder: no new session can work in it, but those that do go on. */
export async function archiveWorkdir(botId: string, workdirId: string): Promise<void> {
  const path = { bot_id: botId, workdir_id: workdirId }
  await deletedOrGone(
    repeatIfUnanswered(() => deleteBotsByBotIdWorkdirsByWorkdirId({ path, throwOnError: true })),
  )
}
