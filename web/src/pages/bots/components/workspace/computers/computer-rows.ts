import type { RemoteRuntime, WorkspaceTarget } from '@tavro/sdk'
import { workspaceTargetName } from '@/utils/workspace-target'

export interface ComputerRow {
  key: string
  runtimeId: string
  /** Set only while the bot has access. */
  targetId?: string
  name: string
  status: string
}

/** The user's own computers, then those that other members have lent to the bot. */
export function computerRows(
  computers: readonly RemoteRuntime[],
  targets: readonly WorkspaceTarget[],
  t: (key: string) => string,
): ComputerRow[] {
  const own = computers
    .filter(({ id }) => id)
    .map(({ id, name, hostname, online }) => {
      const target = targets.find(({ runtime_id }) => runtime_id === id)
      const status = target ? target.status : online && 'online'
      return {
        key: id,
        runtimeId: id,
        targetId: target?.target_id,
        name: name || hostname || t('bots.remoteRuntime.unknownComputer'),
        status: status || 'offline',
      }
    })
  const lent = targets.flatMap((target) => {
    const { kind, target_id: targetId, runtime_id: runtimeId, status } = target
    if (kind !== 'remote' || !runtimeId || own.some((row) => row.runtimeId === runtimeId)) return []
    return {
      key: targetId,
      runtimeId,
      targetId,
      name: workspaceTargetName(target, t),
      status: status || 'offline',
    }
  })
  return [...own, ...lent]
}
