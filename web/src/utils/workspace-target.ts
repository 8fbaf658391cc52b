/** The name of a workspace target, and whether a bot can work there now. */
import type { WorkspaceTarget } from '@tavro/sdk'
import { asRecord, trimmedText } from './records'
import type { Translate } from './translate'

/** The id of a bot's own workspace, and its kind. */
export const NATIVE_TARGET = 'native'

const KNOWN_STATUSES = new Set(['online', 'offline', 'revoked', 'owner_mismatch', 'client_update_required'])

export function workspaceTargetName({ kind, name }: WorkspaceTarget, t: Translate): string {
  return kind === NATIVE_TARGET
    ? t('bots.remoteRuntime.nativeWorkspace')
    : name || t('bots.remoteRuntime.unknownComputer')
}

export function workspaceTargetStatus({ kind, status, online }: WorkspaceTarget): string {
  return kind === NATIVE_TARGET ? 'online' : status || (online ? 'online' : 'offline')
}

export function workspaceTargetStatusLabel(target: WorkspaceTarget, t: Translate): string {
  const status = workspaceTargetStatus(target)
  return KNOWN_STATUSES.has(status) ? t(`runtimes.status.${status}`) : status
}

export const workspaceTargetAvailable = (target: WorkspaceTarget) =>
  target.kind === NATIVE_TARGET || (workspaceTargetStatus(target) === 'online' && target.online !== false)

/** The target where new chats run. */
export const primaryWorkspaceTarget = (targets: readonly WorkspaceTarget[]) =>
  targets.find(({ primary }) => primary) ?? targets.find(({ target_id }) => target_id === NATIVE_TARGET)

/** The target where a session ran last. */
export function workspaceTargetFromSessionMetadata(metadata: unknown) {
  const fields = asRecord(metadata)
  const recorded = asRecord(fields.workspace_target)
  const target_id = trimmedText(fields.workspace_target_id ?? recorded.target_id)
  if (!target_id) return undefined
  return {
    target_id,
    kind: trimmedText(recorded.kind) || undefined,
    name: trimmedText(recorded.name) || undefined,
  }
}
