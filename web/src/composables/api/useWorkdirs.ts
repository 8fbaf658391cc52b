import { notBuiltYet } from '@/store/chat/not-built-yet'
import type { Workdir } from '@/store/chat/types'

export interface NewWorkdir {
  name: string
  path: string
  workspaceTargetId?: string
}

export function fetchWorkdirs(botId: string, includeArchived = false): Promise<Workdir[]> {
  return notBuiltYet('fetchWorkdirs', botId, includeArchived)
}

export function createWorkdir(botId: string, workdir: NewWorkdir): Promise<Workdir> {
  return notBuiltYet('createWorkdir', botId, workdir)
}

export function renameWorkdir(botId: string, workdirId: string, name: string): Promise<Workdir> {
  return notBuiltYet('renameWorkdir', botId, workdirId, name)
}

export function archiveWorkdir(botId: string, workdirId: string): Promise<void> {
  return notBuiltYet('archiveWorkdir', botId, workdirId)
}
