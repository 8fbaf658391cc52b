/** What the overview says about a workspace, from records of which any may be missing. */
import type { ContainerInfo, WorkspaceMetrics } from '@tavro/sdk'
import type { Capacity } from '@/utils/computer-capacity'
import { formatMetricBytes } from '@/utils/format-bytes'
import { joinNames } from '@/utils/join-names'
import { resolveRuntimeStatusKey, type RuntimeStatusKey } from '@/utils/workspace-runtime'

export function summarizeRuntime(
  info: ContainerInfo | null | undefined,
  metrics: WorkspaceMetrics | null | undefined,
) {
  const reported = resolveRuntimeStatusKey(info?.status)
  const isRunning =
    metrics?.status?.task_running ?? info?.task_running ?? ['running', 'created'].includes(reported)

  function shownStatus(): RuntimeStatusKey {
    if (reported === 'exited') return 'stopped'
    return reported === 'unknown' && isRunning ? 'running' : reported
  }

  /** The catalog key that explains why there are no figures. */
  function noteKey(): string | undefined {
    const { cpu, memory, storage } = metrics?.metrics ?? {}
    if (metrics === undefined || cpu || memory || storage) return undefined
    if (metrics?.supported === false) return 'bots.container.metricsUnsupported'
    // Two failed reads do not mean that the workspace has stopped.
    return !isRunning && (info || metrics) ? 'bots.overview.runtimeStopped' : 'bots.overview.runtimeNoMetrics'
  }

  return { status: shownStatus(), noteKey: noteKey(), isLive: isRunning || reported === 'paused' }
}

export function unallocatedText(
  free: Capacity,
  t: (key: string, values: Record<string, unknown>) => string,
  locale: string,
): string {
  const cores = Math.floor(free.cpuMillicores / 1000)
  const size = formatMetricBytes(free.memoryBytes).replace('.0 ', ' ')
  const parts = [
    ...(cores > 0 ? [t('bots.overview.runtimeUnallocatedCpu', { count: cores })] : []),
    ...(free.memoryBytes > 0 ? [t('bots.overview.runtimeUnallocatedMemory', { size })] : []),
  ]
  if (parts.length === 0) return t('bots.overview.runtimeFullyAllocated', {})
  return t('bots.overview.runtimeUnallocated', { resources: joinNames(parts, locale) })
}
