/** Sizes of files and of a bot's workspace, and the three cards that show the workspace's load. */
import { isAmount } from './records'

const FILE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']
const METRIC_UNITS = ['B', 'KiB', 'MiB', 'GiB', 'TiB']
const UNKNOWN = '--'

const rounded = (value: number) => value.toFixed(value >= 100 ? 0 : 1)

export function utf8ByteLength(text: string) {
  // Only what is not ASCII is encoded, or the page would stand still for a long text.
  const others = text.match(/[\u0080-\uFFFF]+/g)?.join(' ') ?? ''
  return text.length - others.length + new TextEncoder().encode(others).length
}

/** In the largest unit that fits. Bytes have no decimals. */
function sizeText(bytes: number, units: string[], figure: (size: number) => string): string {
  let size = bytes
  let unit = 0
  for (; size >= 1024 && unit < units.length - 1; unit += 1) size /= 1024
  return `${unit === 0 ? size.toFixed(0) : figure(size)} ${units[unit]}`
}

export const formatFileSize = (bytes?: number | null) =>
  bytes == null ? '' : sizeText(bytes, FILE_UNITS, (size) => size.toFixed(1))

export const formatMetricBytes = (value: unknown) =>
  isAmount(value) ? sizeText(value, METRIC_UNITS, rounded) : UNKNOWN

export const formatMetricPercent = (value: unknown) => (isAmount(value) ? `${rounded(value)}%` : UNKNOWN)

export type RuntimeMetrics = {
  metrics?: {
    cpu?: { cores?: number; usage_percent?: number }
    memory?: { limit_bytes?: number; usage_bytes?: number }
    storage?: { limit_bytes?: number; used_bytes?: number }
  }
  resource_limits?: {
    desired?: { cpu_millicores?: number; memory_bytes?: number; storage_bytes?: number }
  }
}

export type RuntimeMetricCard = { key: 'cpu' | 'memory' | 'storage'; label: string; value: string }

export function buildRuntimeMetricCards(
  source: RuntimeMetrics | null | undefined,
  t: (key: string, args?: Record<string, unknown>) => string,
): RuntimeMetricCard[] {
  const { cpu, memory, storage } = source?.metrics ?? {}
  const desired = source?.resource_limits?.desired
  // Without a live limit, show the one that the user set.
  const cores = cpu?.cores || (desired?.cpu_millicores ?? 0) / 1000
  const coresText =
    cores > 0 && t('bots.overview.runtimeCpuCores', { count: Math.round(cores * 1000) / 1000 })
  const sizeText = (limit = 0) => limit > 0 && formatMetricBytes(limit)

  const card = (key: RuntimeMetricCard['key'], limit: string | false, value: string) => {
    const name = t(`bots.container.metricsLabels.${key}`)
    return { key, label: limit ? `${name} · ${limit}` : name, value }
  }
  return [
    card('cpu', coresText, formatMetricPercent(cpu?.usage_percent)),
    card(
      'memory',
      sizeText(memory?.limit_bytes || desired?.memory_bytes),
      memory?.usage_bytes === 0 ? '0 MiB' : formatMetricBytes(memory?.usage_bytes),
    ),
    card(
      'storage',
      sizeText(storage?.limit_bytes || desired?.storage_bytes),
      formatMetricBytes(storage?.used_bytes),
    ),
  ]
}
