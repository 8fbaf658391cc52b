/** The message that a widget's button sends. */
import { getByPath } from '@json-render/core'
import type { OpenRecord } from '@/utils/records'
import { FORBIDDEN_SEGMENTS, hasForbiddenPointerSegment, isPlainObject } from './pointers'
import { MAX_VALUE_SIZE, sizeOf } from './value-size'

export type ActionPromptParams = { prompt?: unknown; includeState?: unknown; statePaths?: unknown }
type StateEntry = { pointer: string; label: string; formatted: string }

/**
 * One pattern for `{{path}}` and `${path}`, so that a value that was put in is never read as a placeholder. In
 * "${{budget}}" the dollar sign belongs to a price.
 */
const PLACEHOLDER = /\{\{([^}]{1,500})\}\}|\$\{(?!\{)([^}]{1,500})\}/g
const LEAF_DEPTH = 3

export function resolvePromptStatePointer(rawPath: string, state: OpenRecord): string | undefined {
  const path = rawPath.trim()
  if (!path || path === '/') return undefined
  const isKey = Object.hasOwn(state, path)
  const pointer = path.startsWith('/') ? path : `/${isKey ? path : path.replaceAll('.', '/')}`
  return hasForbiddenPointerSegment(pointer) ? undefined : pointer
}

export function formatStateValue(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'number' && !Number.isFinite(value)) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

const entryAt = (pointer: string, value: unknown): StateEntry => ({
  pointer,
  label: pointer.slice(1).replaceAll('/', '.'),
  formatted: formatStateValue(value),
})

export function collectLeafStateEntries(object: OpenRecord, prefix = '', depth = 1): StateEntry[] {
  return Object.entries(object)
    .filter(([name]) => !FORBIDDEN_SEGMENTS.has(name))
    .flatMap(([name, value]) =>
      isPlainObject(value) && depth < LEAF_DEPTH
        ? collectLeafStateEntries(value, `${prefix}/${name}`, depth + 1)
        : [entryAt(`${prefix}/${name}`, value)],
    )
    .filter(({ formatted }) => formatted)
}

/** The prompt with its placeholders filled, and a line for each value that it asks for. Empty if it gets too long. */
export function composeActionPrompt(
  { prompt, includeState, statePaths }: ActionPromptParams,
  rawState: unknown,
) {
  if (typeof prompt !== 'string') return ''
  const state = isPlainObject(rawState) ? rawState : {}
  const referenced = new Set<string>()
  let size = 0
  function read(pointer: string): unknown {
    const value = getByPath(state, pointer)
    size += sizeOf(value)
    return size > MAX_VALUE_SIZE ? undefined : value
  }

  const text = prompt.replace(PLACEHOLDER, (_placeholder, inBraces?: string, afterDollar?: string) => {
    const pointer = resolvePromptStatePointer(inBraces ?? afterDollar ?? '', state)
    if (!pointer) return ''
    referenced.add(pointer)
    return formatStateValue(read(pointer))
  })

  let entries: StateEntry[] = []
  if (Array.isArray(statePaths) && statePaths.length > 0) {
    entries = statePaths
      .flatMap((path) => (typeof path === 'string' && resolvePromptStatePointer(path, state)) || [])
      .map((pointer) => entryAt(pointer, read(pointer)))
  } else if (includeState === true) {
    size += sizeOf(state)
    if (size <= MAX_VALUE_SIZE) entries = collectLeafStateEntries(state)
  }
  if (size > MAX_VALUE_SIZE) return ''

  const lines = entries
    .filter(({ pointer, formatted }) => formatted && !referenced.has(pointer))
    .map(({ label, formatted }) => `- ${label}: ${formatted}`)
  return [text.trim(), ...lines].filter(Boolean).join('\n')
}
