import type { RunView } from '../types'

const ACTIVE_STATUSES = new Set(['admitting', 'running', 'waiting_decision', 'aborting', 'finishing'])

export const isRuntimeRunActive = (status: string | null | undefined) => ACTIVE_STATUSES.has(status ?? '')

/** A run that only changes settings never counts as a reply. */
export const isRuntimeRunStreaming = (run: RunView | null | undefined) =>
  !!run && !run.configuration_only && isRuntimeRunActive(run.status)
