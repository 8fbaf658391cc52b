/** How large values are and become. A short document can name one large value thousands of times. */
import { getByPath } from '@json-render/core'
import type { OpenRecord } from '@/utils/records'
import { isPlainObject } from './pointers'

/** The largest size of one value, roughly in characters. */
export const MAX_VALUE_SIZE = 200_000
export const MAX_VALUE_DEPTH = 40
const MAX_SEPARATOR_LENGTH = 20

const sizes = new WeakMap<object, number>()

/** About the length of the value's JSON text. Values are never changed in place, so each is measured once. */
export function sizeOf(value: unknown, depth = 0): number {
  if (typeof value === 'string') return value.length + 1
  if (typeof value !== 'object' || value === null) return 2
  if (depth > MAX_VALUE_DEPTH) return Infinity
  let size = sizes.get(value)
  if (size === undefined) {
    size = Object.values(value).reduce<number>((sum, member) => sum + sizeOf(member, depth + 1), 2)
    sizes.set(value, size)
  }
  return size
}

/** The size of an expression with the state put in for its references, known before anything is put in. */
export function resolvedSizeOf(expression: unknown, state: OpenRecord, depth = 0): number {
  if (typeof expression !== 'object' || expression === null) return sizeOf(expression)
  if (depth > MAX_VALUE_DEPTH) return Infinity
  const members = Object.values(expression).map((member) => resolvedSizeOf(member, state, depth + 1))
  const written = members.reduce((sum, size) => sum + size, 2)
  if (!isPlainObject(expression)) return written

  const { $state, $bindState, $template, $join, separator } = expression
  if ($join !== undefined && String(separator).length > MAX_SEPARATOR_LENGTH) return Infinity
  const placeholders = typeof $template === 'string' ? $template.split('${').slice(1) : []
  const pointers = [$state, $bindState, ...placeholders.map((rest) => rest.split('}', 1)[0])]
  return pointers
    .filter((pointer) => typeof pointer === 'string')
    .reduce((sum, pointer) => sum + sizeOf(getByPath(state, pointer)), written)
}
