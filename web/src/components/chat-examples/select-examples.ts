import type { BotSettings } from '@tavro/sdk'
import type { CapabilitySnapshot, ChatExample, ExampleCategory, ExampleSurface } from './chat-example'

export type ExampleSelection = {
  surface: ExampleSurface
  capabilities?: CapabilitySnapshot
  category?: ExampleCategory | 'all'
  hideUnavailable?: boolean
  /** Shuffles the examples, the same way for the same seed. */
  seed?: string | number
  limit?: number
  /** Takes one of each category before a second of any. */
  spreadCategories?: boolean
}

/**
 * The capabilities that the answers prove or rule out. A bot without a container may still have a workspace on another
 * computer.
 */
export function capabilitySnapshotFrom(probes: { settings?: BotSettings; container?: unknown }) {
  const { settings, container } = probes
  const snapshot: CapabilitySnapshot = { schedule: true }
  if (settings) snapshot.web_search = !!settings.search_provider_id
  if (typeof settings?.memory_enabled === 'boolean') snapshot.memory = settings.memory_enabled
  if (typeof settings?.display_enabled === 'boolean') snapshot.browser = settings.display_enabled
  if (container) snapshot.workspace = true
  return snapshot
}

export const missingCapabilities = (example: ChatExample, snapshot: CapabilitySnapshot = {}) =>
  example.requires.filter((capability) => snapshot[capability] === false)

/** The place of an example in a shuffle: the FNV-1a hash of seed and id. */
export function seededRank(seed: string | number, id: string): number {
  let hash = 2166136261
  for (const character of `${seed}:${id}`) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619)
  return hash >>> 0
}

export function selectChatExamples(
  examples: readonly ChatExample[],
  options: ExampleSelection,
): ChatExample[] {
  const { surface, capabilities, category = 'all', hideUnavailable, seed, limit, spreadCategories } = options
  const isUnavailable = (example: ChatExample) => missingCapabilities(example, capabilities).length > 0
  const rank = ({ id, priority }: ChatExample) => (seed === undefined ? -priority : seededRank(seed, id))
  const sorted = examples
    .filter((example) => example.surfaces.includes(surface))
    .filter((example) => category === 'all' || example.category === category)
    .filter((example) => !(hideUnavailable && isUnavailable(example)))
    .toSorted((a, b) => Number(isUnavailable(a)) - Number(isUnavailable(b)) || rank(a) - rank(b))
  if (!spreadCategories) return sorted.slice(0, limit)

  const firsts = sorted.filter(
    (example) => example === sorted.find((each) => each.category === example.category),
  )
  return [...new Set([...firsts, ...sorted])].slice(0, limit)
}
