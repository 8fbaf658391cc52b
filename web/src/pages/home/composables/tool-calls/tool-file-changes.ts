/** Which files a tool call changed, and how many lines it added and removed. */
import { asRecord } from '@/utils/records'
import type { ToolCallBlock } from '@/store/chat/types'
import { splitUnifiedDiffFiles } from '@/utils/unified-diff'
import { lineCount, pickString, resultObject, type ToolInput } from './tool-values'

export type PatchOperation = 'add' | 'modify' | 'delete'
export type PatchFileEntry = { operation: PatchOperation; path: string }
export type LineCounts = { add: number; remove: number }
export type PatchFileDiff = PatchFileEntry &
  LineCounts & {
    /** The new path of a file that moved. */
    movedTo: string
    /** The part of the diff that is about this file. */
    diff: string
  }

export const PATCH_OPERATION_MARK: Record<PatchOperation, string> = { add: 'A', modify: 'M', delete: 'D' }

/**
 * The match is exact and case-sensitive. An empty result means that the word names no operation:
 * the functions that list files then drop the entry, while `changeLineCounts` goes on to count its
 * diff line by line.
 */
function normalizePatchOperation(word: unknown): PatchOperation | '' {
  switch (word) {
    case 'add':
    case 'added':
      return 'add'
    case 'modify':
    case 'modified':
    case 'update':
      return 'modify'
    case 'delete':
    case 'deleted':
      return 'delete'
    default:
      return ''
  }
}

/**
 * An entry needs both a path and a known operation, otherwise it vanishes from the list.
 * `operationOf` lets each caller say where the operation is found.
 */
const entriesOf = (list: readonly unknown[], operationOf: (item: ToolInput) => unknown) =>
  list.flatMap((item): PatchFileEntry[] => {
    const record = asRecord(item)
    const path = pickString(record, 'path')
    const operation = normalizePatchOperation(operationOf(record))
    return path && operation ? [{ operation, path }] : []
  })

/**
 * The operation can be in `kind.type`, in `kind` itself or in `operation`, tried in that order. An
 * object in `kind` without a `type` still hides `operation`, and then normalizes to no operation.
 */
const changeOperation = ({ kind, operation }: ToolInput) => asRecord(kind).type ?? kind ?? operation

export const patchFilesFromChanges = (changes: unknown) =>
  Array.isArray(changes) ? entriesOf(changes, changeOperation) : []

export function patchFilesFromResult(block: ToolCallBlock): PatchFileEntry[] {
  const result = resultObject(block)
  const changed = patchFilesFromChanges(result.changes)
  // The test is for usable entries, not for the presence of the list, so `changes: ['?']` falls
  // through to `files`.
  if (changed.length > 0) return changed
  // Here the list alone decides: even an empty `files` ends the search.
  if (Array.isArray(result.files)) return entriesOf(result.files, ({ operation }) => operation)
  // The lists are read in this fixed order, whatever the order of the result's own fields. The
  // name of each list serves as the operation of its paths.
  return (['added', 'modified', 'deleted'] as const).flatMap((word) => {
    const paths: unknown = result[word]
    return Array.isArray(paths)
      ? entriesOf(
          paths.map((path) => ({ path })),
          () => word,
        )
      : []
  })
}

/**
 * The anchor keeps added lines of the patch from passing for headers: `+*** Add File: no` starts
 * with a plus and doesn't match.
 */
const PATCH_HEADER = /^\*\*\* (Add|Update|Delete) File: (.*)/

export const patchFilesFromInput = (patch: string) =>
  patch.split('\n').flatMap((line): PatchFileEntry[] => {
    // A line that is no header leaves both strings empty and so yields no entry. For `*** Update
    // File: a b.ts` the word becomes `update`, then `modify`, and the path keeps its inner space.
    const [, word = '', path = ''] = PATCH_HEADER.exec(line.trim()) ?? []
    const operation = normalizePatchOperation(word.toLowerCase())
    return operation && path.trim() ? [{ operation, path: path.trim() }] : []
  })

/** The patch as it was given, or else put together from the diffs of its changes. */
export function patchText(block: ToolCallBlock): string {
  const { patch, changes } = asRecord(block.input)
  if (typeof patch === 'string') return patch
  // The first of the two that is an array wins, even if it is empty, so the input's list goes
  // before the result's.
  const listed = [changes, resultObject(block).changes].find(Array.isArray) ?? []
  return listed
    .map((change) => pickString(asRecord(change), 'diff'))
    .filter(Boolean)
    .join('\n')
}

/**
 * Looks at the first character only, so `+++` and `---` header lines count as well. Use
 * `unifiedDiffLineCounts` for a diff that has them.
 */
export function patchLineCounts(patch: string): LineCounts {
  const counts = { add: 0, remove: 0 }
  for (const line of patch.split('\n')) {
    if (line.startsWith('+')) counts.add++
    else if (line.startsWith('-')) counts.remove++
  }
  return counts
}

/** Like `patchLineCounts`, without the two lines that name the file. */
export function unifiedDiffLineCounts(diff: string): LineCounts {
  const lines = diff.split('\n')
  // Only lines before the first hunk can be headers. Inside a hunk, a removed line `-- x` reads
  // `--- x` and must still count. Without any hunk, every line that starts like a header is left
  // out.
  const firstHunk = lines.findIndex((line) => line.startsWith('@@'))
  const isHeader = (line: string, index: number) =>
    (firstHunk < 0 || index < firstHunk) && /^(?:---|\+\+\+)/.test(line)
  return patchLineCounts(lines.filter((line, index) => !isHeader(line, index)).join('\n'))
}

export function changeLineCounts(changes: unknown): LineCounts | undefined {
  // Undefined says that there is no list to count, while an empty list gives zero for both counts.
  if (!Array.isArray(changes)) return undefined
  return sumLineCounts(
    changes.map((change) => {
      const record = asRecord(change)
      const diff = pickString(record, 'diff')
      // For a file that was added or deleted, `diff` is its whole text.
      switch (normalizePatchOperation(changeOperation(record))) {
        case 'add':
          return { add: lineCount(diff), remove: 0 }
        case 'delete':
          return { add: 0, remove: lineCount(diff) }
        default:
          return patchLineCounts(diff)
      }
    }),
  )
}

export const sumLineCounts = (counts: readonly Partial<LineCounts>[]): LineCounts => ({
  add: counts.reduce((sum, { add = 0 }) => sum + add, 0),
  remove: counts.reduce((sum, { remove = 0 }) => sum + remove, 0),
})

/** The diff of each file that a patch changed; none at all unless every part of the diff belongs to one of them. */
export function patchFileDiffs(block: ToolCallBlock): PatchFileDiff[] {
  if (block.toolName !== 'apply_patch' || !block.diff) return []
  const segments = splitUnifiedDiffFiles(block.diff)
  if (segments.length === 0) return []

  const files = patchFilesFromResult(block).map(({ operation, path }): PatchFileDiff => {
    // The keys are compared without a leading slash, so `/x/b.ts` finds the segment whose old path
    // is `x/b.ts`.
    const key = path.replace(/^\//, '')
    // A file that is new has no old path.
    const isMeant = ({ oldPath, newPath }: (typeof segments)[number]) => (oldPath || newPath) === key
    const index = operation === 'delete' ? -1 : segments.findIndex(isMeant)
    // Taking the segment out of the array keeps a second entry with the same path from getting it
    // too, and leaves behind just the segments that nobody claimed. A file without a segment gets
    // an empty diff and zero counts.
    const [segment] = index < 0 ? [] : segments.splice(index, 1)
    const { oldPath = '', newPath = '', diff = '' } = segment ?? {}
    // Added and deleted files lack one of the two paths, so they never count as moved.
    const hasMoved = oldPath !== '' && newPath !== '' && newPath !== oldPath
    return {
      operation,
      path,
      movedTo: hasMoved ? (path.startsWith('/') ? '/' : '') + newPath : '',
      diff,
      ...unifiedDiffLineCounts(diff),
    }
  })
  // This check has to follow the mapping, which empties `segments` as it goes. One leftover
  // segment discards the whole result.
  return segments.length > 0 ? [] : files
}
