/** What an open buffer does about changes on disk, and what may be saved. */
import type { FsChangeEvent } from '@/store/chat/types'
import { trimmedText } from '@/utils/records'

/** "stale": the latest version could not be read, or a save was refused because of it. */
export type DiskState = 'available' | 'deleted' | 'stale'
export type ConflictState = 'none' | 'chip' | 'compare'
export type ChipButton =
  | { kind: 'compare' }
  | { kind: 'reload'; labelKey: 'reload' | 'tryAgain' }
  | { kind: 'forceSave'; labelKey: 'saveAnyway' | 'saveToRestore' }

/**
 * Decides what a revision found by polling means for the buffer. The checks run from "nothing to
 * do" to "replace the text", so the order is part of the rule.
 */
export function resolvePolledTextChange(facts: {
  loaded: boolean
  loading: boolean
  saving: boolean
  currentRevision?: string
  nextRevision?: string
  isDirty: boolean
  conflictState: ConflictState
}): 'ignore' | 'mark-compare-stale' | 'show-chip' | 'apply' {
  const next = trimmedText(facts.nextRevision)
  // A load or save under way changes the known revision itself, so a poll in between proves
  // nothing. Nor does an answer without a revision.
  if (!facts.loaded || facts.loading || facts.saving || !next) return 'ignore'
  if (next === trimmedText(facts.currentRevision)) return 'ignore'
  // Comes before the dirty check: an open comparison is marked as outdated, and even a buffer
  // without edits isn't replaced beneath it.
  if (facts.conflictState === 'compare') return 'mark-compare-stale'
  // Text from disk replaces the buffer only when there are no unsaved edits to lose.
  return facts.isDirty ? 'show-chip' : 'apply'
}

export function resolveChipButtons({
  diskState,
  isText,
  isDirty,
}: {
  diskState: DiskState
  isText: boolean
  isDirty: boolean
}) {
  const buttons: ChipButton[] = []
  // With the file gone there is nothing to compare or reload. Text can be written back, with or
  // without edits, while other kinds get no button.
  if (diskState === 'deleted') {
    if (isText) buttons.push({ kind: 'forceSave', labelKey: 'saveToRestore' })
    return buttons
  }
  // A comparison needs a latest version that could be read, so "stale" has none. Edited text in
  // that state gets tryAgain and then saveAnyway.
  if (diskState === 'available' && isText) buttons.push({ kind: 'compare' })
  buttons.push({ kind: 'reload', labelKey: diskState === 'stale' ? 'tryAgain' : 'reload' })
  if (isText && isDirty) buttons.push({ kind: 'forceSave', labelKey: 'saveAnyway' })
  return buttons
}

/**
 * The first matching rule wins: a read-only buffer is never written, and a second save is blocked
 * while one runs, even with force.
 */
export function resolveSaveBehavior(facts: {
  readonly: boolean
  saving: boolean
  isDirty: boolean
  force: boolean
  diskState: DiskState
}): { outcome: 'noop' | 'block' | 'proceed'; bypassConflictGuard: boolean } {
  if (facts.readonly) return { outcome: 'noop', bypassConflictGuard: false }
  if (facts.saving) return { outcome: 'block', bypassConflictGuard: false }
  // Stands before the dirty check because saving an unchanged buffer brings the deleted file back.
  // No version is left on disk to conflict with, so the guard is bypassed.
  if (facts.diskState === 'deleted') return { outcome: 'proceed', bypassConflictGuard: true }
  if (!facts.isDirty) return { outcome: 'noop', bypassConflictGuard: false }
  // Force does no more than lift the conflict guard. A clean buffer whose file still exists has
  // already ended as a noop.
  return { outcome: 'proceed', bypassConflictGuard: facts.force }
}

/**
 * A load time of 0 means that nothing was loaded yet, so nothing can conflict. Equal times don't
 * count: loaded at 100, a change at 100 passes and one at 101 conflicts.
 */
export const detectSaveConflict = (facts: {
  lastFsChangeAt: number
  lastLoadedAt: number
  affects: boolean
}) => facts.affects && facts.lastLoadedAt > 0 && facts.lastFsChangeAt > facts.lastLoadedAt

/**
 * Null means unknown, which differs from 0: an edit that adds an empty text has 0 added lines.
 */
export interface ChipContext {
  agentName: string | null
  kind: FsChangeEvent['kind'] | null
  occurredAt: number | null
  newLineCount: number | null
  addedLines: number | null
  removedLines: number | null
}

const EMPTY_CHIP_CONTEXT: ChipContext = {
  agentName: null,
  kind: null,
  occurredAt: null,
  newLineCount: null,
  addedLines: null,
  removedLines: null,
}

/**
 * Counts the pieces between line breaks, so "a\nb" has 2 lines and "a\n" has 2 as well.
 */
export function countLines(text?: string | null): number | null {
  if (text == null) return null
  return text === '' ? 0 : text.split('\n').length
}

export function deriveChipContext(event: FsChangeEvent | undefined, name?: string | null): ChipContext {
  const agentName = trimmedText(name) || null
  // The name is kept without an event. The spread makes a fresh object, so the shared constant
  // stays unchanged.
  if (!event) return { ...EMPTY_CHIP_CONTEXT, agentName }
  return {
    agentName,
    kind: event.kind,
    occurredAt: event.at,
    newLineCount: countLines(event.writeContent),
    addedLines: countLines(event.editNewText),
    removedLines: countLines(event.editOldText),
  }
}
