import { getByPath } from '@json-render/core'
import type { OpenRecord } from '@/utils/records'
import { FORBIDDEN_SEGMENTS, isPlainObject, pointerSegments } from '../state/pointers'
import type { SafeStateStore } from '../state/safe-state-store'
import { MAX_VALUE_DEPTH, sizeOf } from '../state/value-size'
import { type GenerativeUiSpec, inferSingleRootKey, normalizeAndStripCycles } from './spec-elements'
import { parseCompletedSpecLine, patched, type SpecPatch } from './spec-patch'

export type SpecCompileSnapshot = {
  spec: GenerativeUiSpec | undefined
  patchCount: number
  hasRenderableRoot: boolean
}

type WorkingSpec = { root: string; elements: OpenRecord; state?: OpenRecord }

const emptySpec = (): WorkingSpec => ({ root: '', elements: {}, state: {} })

/** Turns the growing text of a widget into its document, reading each line once. It drops what it can't use. */
export class IncrementalSpecCompiler {
  private readonly store: SafeStateStore
  /** The lines that were read, each with its line break; only the last line of a finished text has none. */
  private processedSource = ''
  private workingSpec = emptySpec()
  private appliedPatches = 0
  private lastSnapshot: SpecCompileSnapshot | undefined
  private wasStreaming = false

  constructor(store: SafeStateStore) {
    this.store = store
  }

  /** Reads the lines that are new. Returns the same snapshot as last time if nothing has changed. */
  update(rawCode: string, streaming: boolean): SpecCompileSnapshot {
    if (!this.isContinuedBy(rawCode)) this.reset()
    const start = this.processedSource.length
    const end = Math.max(start, streaming ? rawCode.lastIndexOf('\n') + 1 : rawCode.length)
    const appliedBefore = this.appliedPatches
    for (const line of rawCode.slice(start, end).split('\n')) {
      const patch = parseCompletedSpecLine(line.trim())
      if (patch && this.apply(patch)) this.appliedPatches++
    }
    this.processedSource = rawCode.slice(0, end)

    const mayInferAnew = !this.workingSpec.root && streaming !== this.wasStreaming
    this.wasStreaming = streaming
    if (!this.lastSnapshot || this.appliedPatches > appliedBefore || mayInferAnew) {
      this.lastSnapshot = this.snapshot(streaming)
    }
    return this.lastSnapshot
  }

  /** Whether the text continues what was read. A last line that was read as complete may have grown since. */
  private isContinuedBy(rawCode: string): boolean {
    const known = this.processedSource
    if (!rawCode.startsWith(known)) return false
    return known === '' || known.endsWith('\n') || (rawCode[known.length] ?? '\n') === '\n'
  }

  /** The store stays as it is: it holds what the user has set. */
  private reset() {
    this.processedSource = ''
    this.workingSpec = emptySpec()
    this.appliedPatches = 0
    this.lastSnapshot = undefined
  }

  private apply(patch: SpecPatch): boolean {
    const segments = pointerSegments(patch.path)
    if (segments.length > MAX_VALUE_DEPTH || sizeOf(patch.value) === Infinity) return false
    try {
      this.patchWorkingSpec(segments, patch)
    } catch {
      // The patch names a position beyond the end of its list.
      return false
    }
    if (segments[0] === 'state') this.seed(patch)
    return true
  }

  private patchWorkingSpec(segments: string[], patch: SpecPatch) {
    const [top, key, ...below] = segments
    if (top === 'elements' && key !== undefined) {
      // Changed in place: a copy of all elements for each line would take seconds in a long document.
      const { elements } = this.workingSpec
      if (patch.op === 'remove' && below.length === 0) delete elements[key]
      else elements[key] = patched(Object.hasOwn(elements, key) ? elements[key] : undefined, below, patch)
      return
    }
    const { root, elements, state } = patched(this.workingSpec, segments, patch) as OpenRecord
    this.workingSpec = {
      root: typeof root === 'string' && !FORBIDDEN_SEGMENTS.has(root) ? root : '',
      elements: isPlainObject(elements) ? elements : {},
      state: state === undefined || isPlainObject(state) ? state : {},
    }
  }

  private seed({ op, path, value }: SpecPatch) {
    const pointer = path.slice('/state'.length)
    const parentPointer = pointer.slice(0, pointer.lastIndexOf('/'))
    const parent = getByPath(this.workingSpec.state, parentPointer)
    // Adding to a list or removing from it moves the other items, too.
    if (Array.isArray(parent)) this.store.seedFromCompiler(parentPointer, parent, 'replace')
    else this.store.seedFromCompiler(pointer || '/', value, op)
  }

  private snapshot(streaming: boolean): SpecCompileSnapshot {
    const patchCount = this.appliedPatches
    if (patchCount === 0) return { spec: undefined, patchCount, hasRenderableRoot: false }
    const { state, elements: written } = this.workingSpec
    // While lines arrive, an element without a parent may still get one.
    const root =
      this.workingSpec.root || (streaming ? '' : inferSingleRootKey(normalizeAndStripCycles(written)))
    const elements = normalizeAndStripCycles(written, root)
    return { spec: { root, elements, state }, patchCount, hasRenderableRoot: root !== '' && root in elements }
  }
}
