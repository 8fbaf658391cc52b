/** The events with which the server reports that it builds a workspace. */
import type { ContainerCreateStreamEvent, ContainerLayerStatus } from '@tavro/sdk'
import { isSSEErrorEvent } from '@/lib/json-sse'
import { isRecord } from '@/utils/records'

const isLayerStatus = (layer: unknown) =>
  isRecord(layer) &&
  typeof layer.ref === 'string' &&
  typeof layer.offset === 'number' &&
  typeof layer.total === 'number'

export function isContainerCreateStreamEvent(value: unknown): value is ContainerCreateStreamEvent {
  if (!isRecord(value)) return false
  switch (value.type) {
    case 'pulling':
      return typeof value.image === 'string'
    case 'pull_progress':
      return Array.isArray(value.layers) && value.layers.every(isLayerStatus)
    case 'pull_skipped':
    case 'pull_delegated':
      return (
        typeof value.image === 'string' && (value.message === undefined || typeof value.message === 'string')
      )
    case 'creating':
    case 'restoring':
      return true
    case 'complete':
      return isRecord(value.container)
    default:
      return isSSEErrorEvent(value)
  }
}

/** The progress in bytes, so that a large layer counts for more than a small one. */
export function containerLayerProgressPercent(layers: readonly ContainerLayerStatus[] = []): number {
  const pulled = layers.reduce((sum, { offset }) => sum + offset, 0)
  const size = layers.reduce((sum, { total }) => sum + total, 0)
  return size > 0 ? Math.round((pulled * 100) / size) : 0
}
