/** The calls on a bot's working folders. */
import {
  deleteBotsByBotIdWorkdirsByWorkdirId,
  getBotsByBotIdWorkdirs,
  patchBotsByBotIdWorkdirsByWorkdirId,
  postBotsByBotIdWorkdirs,
} from '@tavro/sdk'
import { changedOrFound, deletedOrGone, doneOrFound, repeatIfUnanswered } from '@/lib/api-error'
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

/** `former` are the folders that the bot has already. If the answer is lost, the new one is not among them. */
export function createWorkdir(
  botId: string,
  { name, path, workspaceTargetId }: NewWorkdir,
  former: readonly Workdir[] = [],
): Promise<Workdir> {
  const creation = postBotsByBotIdWorkdirs({
    path: { bot_id: botId },
    body: { name, path, workspace_target_id: workspaceTargetId?.trim() || undefined },
    throwOnError: true,
  })
  const isMade = (workdir: Workdir) =>
    workdir.name === name && workdir.path === path && !former.some(({ id }) => id === workdir.id)
  return doneOrFound(
    creation.then(({ data }) => data),
    async () => (await fetchWorkdirs(botId)).find(isMade),
  )
}

export function renameWorkdir(botId: string, workdirId: string, name: string): Promise<Workdir> {
  const change = patchBotsByBotIdWorkdirsByWorkdirId({
    path: { bot_id: botId, workdir_id: workdirId },
    body: { name },
    throwOnError: true,
  })
  return changedOrFound<Workdir>(
    change.then(({ data }) => data),
    { name },
    async () => (await fetchWorkdirs(botId)).find(({ id }) => id === workdirId),
  )
}

/** Archives a folder: no new session can work in it, but those that do go on. */
export async function archiveWorkdir(botId: string, workdirId: string): Promise<void> {
  const path = { bot_id: botId, workdir_id: workdirId }
  await deletedOrGone(
    repeatIfUnanswered(() => deleteBotsByBotIdWorkdirsByWorkdirId({ path, throwOnError: true })),
  )
}
