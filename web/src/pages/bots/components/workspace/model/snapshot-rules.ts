import type { ContainerSnapshot } from '@tavro/sdk'

const SOURCE_TEXTS = new Map([
  ['manual', 'bots.container.sourceManual'],
  ['pre_exec', 'bots.container.sourcePreExec'],
  ['rollback', 'bots.container.sourceRollback'],
])

export const snapshotKey = ({ snapshotter, runtime_snapshot_name, name }: ContainerSnapshot) =>
  `${snapshotter}:${runtime_snapshot_name || name}`

export const snapshotDisplayName = ({ display_name, name, runtime_snapshot_name }: ContainerSnapshot) =>
  (display_name ?? name ?? runtime_snapshot_name ?? '').trim() || '-'

export function snapshotSourceText(snapshot: ContainerSnapshot, t: (key: string) => string): string {
  const source = snapshot.source?.trim().toLowerCase() ?? ''
  const key = SOURCE_TEXTS.get(source)
  return key ? t(key) : source || '-'
}

export const canRollbackSnapshot = (
  snapshot: ContainerSnapshot,
): snapshot is ContainerSnapshot & { version: number } =>
  snapshot.managed === true && typeof snapshot.version === 'number' && snapshot.version > 0

/** Ranks below every version and every time. */
const LAST = Number.MIN_SAFE_INTEGER
const takenAt = ({ created_at }: ContainerSnapshot) => Date.parse(created_at ?? '') || LAST

/** The snapshots that the server manages, newest first. */
export const listedSnapshots = (snapshots: readonly ContainerSnapshot[]) =>
  snapshots
    .filter(({ managed }) => managed)
    .sort(
      (a, b) =>
        (b.version ?? LAST) - (a.version ?? LAST) ||
        takenAt(b) - takenAt(a) ||
        snapshotDisplayName(a).localeCompare(snapshotDisplayName(b)),
    )
