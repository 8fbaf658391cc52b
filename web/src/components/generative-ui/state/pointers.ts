import { isRecord, type OpenRecord } from '@/utils/records'

/** Names through which a document could reach the prototypes of the page's objects. */
export const FORBIDDEN_SEGMENTS: ReadonlySet<string> = new Set(['__proto__', 'prototype', 'constructor'])

/** An object as JSON makes it: no list, no date, no instance of a class. */
export const isPlainObject = (value: unknown): value is OpenRecord =>
  isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value))

export function normalizeJsonPointer(rawPath: string): string {
  const path = rawPath.trim()
  return path.startsWith('/') ? path : `/${path}`
}

export const pointerSegments = (path: string) =>
  normalizeJsonPointer(path)
    .split('/')
    .slice(1)
    .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'))

export const hasForbiddenPointerSegment = (path: string) =>
  pointerSegments(path).some((segment) => FORBIDDEN_SEGMENTS.has(segment))

export const isListPosition = (segment: string) => /^(?:\d+|-)$/.test(segment)

/** Whether writing at the pointer would change something that the user has set. */
export const conflictsWithDirtyPath = (pointer: string, dirtyPaths: ReadonlySet<string>) =>
  [...dirtyPaths].some(
    (dirty) => dirty === pointer || pointer.startsWith(`${dirty}/`) || dirty.startsWith(`${pointer}/`),
  )
