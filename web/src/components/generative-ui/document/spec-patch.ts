/** A widget's text is one JSON Patch operation a line. */
import { oneOf } from '@/utils/one-of'
import {
  FORBIDDEN_SEGMENTS,
  hasForbiddenPointerSegment,
  isListPosition,
  isPlainObject,
} from '../state/pointers'
import type { PatchOperation } from '../state/safe-state-store'

export type SpecPatch = { op: PatchOperation; path: string; value?: unknown }

const isOperation = oneOf<PatchOperation>(['add', 'replace', 'remove'])
/** Models lose count of the braces at the end of a long line. */
const MAX_MISSING_CLOSERS = 3

export function tryParseSafePatch(text: string): SpecPatch | undefined {
  let parsed: unknown
  try {
    parsed = JSON.parse(text, (name, value: unknown) => (FORBIDDEN_SEGMENTS.has(name) ? undefined : value))
  } catch {
    return undefined
  }
  if (!isPlainObject(parsed)) return undefined
  const { op, path, value } = parsed
  if (!isOperation(op) || typeof path !== 'string') return undefined
  return path.startsWith('/') && !hasForbiddenPointerSegment(path) ? { op, path, value } : undefined
}

export function parseCompletedSpecLine(line: string): SpecPatch | undefined {
  // Comments and prose are skipped without the cost of a failed parse.
  if (!line.startsWith('{') || !line.includes('path')) return undefined
  const patch = tryParseSafePatch(line)
  if (patch) return patch
  const closers = missingClosers(line)
  return closers && closers.length <= MAX_MISSING_CLOSERS ? tryParseSafePatch(line + closers) : undefined
}

/** The brackets that would close the line; undefined inside a string or after an unmatched bracket. */
function missingClosers(line: string): string | undefined {
  const expected: string[] = []
  let inString = false
  for (let at = 0; at < line.length; at++) {
    const character = line[at]
    if (character === '"') inString = !inString
    else if (inString) at += character === '\\' ? 1 : 0
    else if (character === '{') expected.push('}')
    else if (character === '[') expected.push(']')
    else if ((character === '}' || character === ']') && expected.pop() !== character) return undefined
  }
  return inString ? undefined : expected.reverse().join('')
}

/**
 * A value with the patch applied below it. What lies on the path is copied, so whatever was handed out before stays
 * as it was. Throws for a position that its list doesn't have.
 */
export function patched(current: unknown, segments: readonly string[], patch: SpecPatch): unknown {
  const [segment, ...below] = segments
  if (segment === undefined) return patch.value
  const isContainer = typeof current === 'object' && current !== null
  if (!isContainer && patch.op === 'remove') return current
  const removes = patch.op === 'remove' && below.length === 0

  if (isContainer ? Array.isArray(current) : isListPosition(segment)) {
    const list: unknown[] = Array.isArray(current) ? current : []
    const position = segment === '-' ? list.length : Number(segment)
    if (patch.op === 'remove' && !(position in list)) return list
    if (!isListPosition(segment) || position > list.length) throw new RangeError('no such position')
    if (removes) return list.toSpliced(position, 1)
    const inserts = patch.op === 'add' && below.length === 0
    return list.toSpliced(position, inserts ? 0 : 1, patched(list[position], below, patch))
  }

  const object = isPlainObject(current) ? { ...current } : {}
  const isPresent = Object.hasOwn(object, segment)
  if (removes) delete object[segment]
  else if (isPresent || patch.op !== 'remove') {
    object[segment] = patched(isPresent ? object[segment] : undefined, below, patch)
  }
  return object
}
