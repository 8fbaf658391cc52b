/** Reads a memory's layer, confidence and tags from its metadata, and filters memories by layer. */
import type { MemoryItem } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, ref, toValue } from 'vue'
import { oneOf } from '@/utils/one-of'
import { finiteNumber } from '@/utils/records'
import { readTexts } from '@/utils/stored-json'

/**
 * Order matters here: MEMORY_LAYERS puts 'all' in front of these, and layerCounts gets its keys in
 * that order.
 */
const LAYERS = ['identity', 'preference', 'context', 'experience', 'activity', 'persona', 'note'] as const
export const MEMORY_LAYERS = ['all', ...LAYERS] as const
export type MemoryLayer = (typeof LAYERS)[number]
type LayerFilter = (typeof MEMORY_LAYERS)[number]

const isLayer = oneOf(LAYERS)

/**
 * The match is exact, so 'Identity', 'all' and a missing layer count as 'note', and a memory
 * belongs to just one layer.
 */
export function memoryLayerOf(item?: MemoryItem): MemoryLayer {
  const layer = item?.metadata?.layer
  return isLayer(layer) ? layer : 'note'
}

/**
 * A text is read from its start: '0.9 or so' gives 0.9, while 'high' and '1e999' are not finite
 * and give null. A confidence of 0 stays 0.
 */
export function memoryConfidence(item?: MemoryItem): number | null {
  const given = item?.metadata?.confidence
  const confidence = typeof given === 'string' ? Number.parseFloat(given) : given
  return finiteNumber(confidence) ?? null
}

export const memoryTags = (item?: MemoryItem) => readTexts(item?.metadata?.tags).filter(Boolean)

export function useMemoryFilter(memories: MaybeRefOrGetter<readonly MemoryItem[]>) {
  const activeLayer = ref<LayerFilter>('all')
  // The counts come from the whole list and not from `filtered`, so they stay the same when
  // another layer is chosen.
  const inLayer = (layer: LayerFilter) =>
    layer === 'all' ? toValue(memories) : toValue(memories).filter((item) => memoryLayerOf(item) === layer)

  return {
    activeLayer,
    filtered: computed(() => inLayer(activeLayer.value)),
    layerCounts: computed(() =>
      Object.fromEntries(MEMORY_LAYERS.map((layer) => [layer, inLayer(layer).length])),
    ),
  }
}
