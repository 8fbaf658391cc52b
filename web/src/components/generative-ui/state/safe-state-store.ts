import { createStateStore } from '@json-render/core'
import type { OpenRecord } from '@/utils/records'
import {
  conflictsWithDirtyPath,
  hasForbiddenPointerSegment,
  isListPosition,
  isPlainObject,
  normalizeJsonPointer,
} from './pointers'
import { MAX_VALUE_DEPTH, MAX_VALUE_SIZE, sizeOf } from './value-size'

export type PatchOperation = 'add' | 'replace' | 'remove'
export type SafeStateStore = ReturnType<typeof createSafeStateStore>

/** Every write copies the objects on its way, so the work grows with the square of this. */
const MAX_POINTERS = 1000
/** How far beyond its end a list may be written: a form may be filled in from the bottom. */
const MAX_GAP = 100

/** The state of one widget. What the user has set is never overwritten by a later line of the document. */
export function createSafeStateStore(initial: OpenRecord = {}) {
  const store = createStateStore(initial)
  const dirtyPaths = new Set<string>()
  const seededPaths = new Set<string>()

  /** The pointer in its normal form, if it may be used. */
  const usable = (path: unknown) =>
    typeof path === 'string' && !hasForbiddenPointerSegment(path) ? normalizeJsonPointer(path) : undefined

  /** Writes what is safe to write in one step. Returns the pointers that were written. */
  function write(entries: OpenRecord): string[] {
    const draft = createStateStore(store.getSnapshot())
    const writes: OpenRecord = {}
    const written: string[] = []
    for (const [pointer, value] of Object.entries(entries)) {
      const steps = sizeOf(value) <= MAX_VALUE_SIZE ? stepsFor(pointer, value, draft.get) : undefined
      if (!steps) continue
      draft.update(steps)
      written.push(pointer)
      const top = pointer.split('/', 2).join('/')
      writes[top] = draft.get(top)
    }
    store.update(writes)
    return written
  }

  function update(updates: unknown) {
    if (!isPlainObject(updates)) return
    const entries: OpenRecord = {}
    for (const [path, value] of Object.entries(updates)) {
      const pointer = usable(path)
      if (pointer && pointer !== '/') entries[pointer] = value
    }
    for (const pointer of write(entries)) dirtyPaths.add(pointer)
  }

  function seedFromCompiler(path: string, value: unknown, op: PatchOperation) {
    const pointer = usable(path)
    const entries: OpenRecord = {}
    if (pointer === '/') {
      if (op !== 'remove' && isPlainObject(value)) seedStateEntries(value, dirtyPaths, entries, '')
    } else if (pointer && !conflictsWithDirtyPath(pointer, dirtyPaths)) {
      entries[pointer] = op === 'remove' ? undefined : value
    }
    for (const seeded of Object.keys(entries)) {
      if (seededPaths.has(seeded) || seededPaths.size < MAX_POINTERS) seededPaths.add(seeded)
      else delete entries[seeded]
    }
    write(entries)
  }

  return {
    get(path: unknown): unknown {
      const pointer = usable(path)
      return pointer && store.get(pointer)
    },
    set(path: unknown, value: unknown) {
      if (typeof path === 'string') update({ [path]: value })
    },
    update,
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    dirtyPaths: dirtyPaths as ReadonlySet<string>,
    seedFromCompiler,
  }
}

/** The writes that put a value at a pointer without making a list of billions; undefined where that can't be done. */
function stepsFor(pointer: string, value: unknown, read: (pointer: string) => unknown) {
  const segments = pointer.split('/').slice(1)
  if (segments.length > MAX_VALUE_DEPTH) return undefined
  const steps: OpenRecord = {}
  let parentPointer = ''
  for (const segment of segments) {
    const parent = read(parentPointer)
    if (Array.isArray(parent)) {
      if (!isListPosition(segment) || Number(segment) > parent.length + MAX_GAP) return undefined
    } else if (!isPlainObject(parent) && Number(segment) > 0) {
      // A number above zero can't start a list, so it is a name, such as a year.
      steps[parentPointer] = {}
    }
    parentPointer += `/${segment}`
  }
  return { ...steps, [pointer]: value }
}

/** Flattens a state into one entry for each of its values that the user has not set. */
export function seedStateEntries(
  object: OpenRecord,
  dirtyPaths: ReadonlySet<string>,
  out: OpenRecord,
  prefix: string,
) {
  for (const [name, value] of Object.entries(object)) {
    const pointer = `${prefix}/${name}`
    if (hasForbiddenPointerSegment(name) || pointer === '/') continue
    if (isPlainObject(value) && Object.keys(value).length > 0)
      seedStateEntries(value, dirtyPaths, out, pointer)
    else if (!conflictsWithDirtyPath(pointer, dirtyPaths)) out[pointer] = value
  }
}
