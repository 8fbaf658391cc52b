import type { RunView } from '../types'

const ACTIVE_STATUSES = new Set(['admitting', 'running', 'waiting_decision', 'aborting', 'finishing'])

export const isRuntimeRunActive = (status: string | null | undefined) => ACTIVE_STATUSES.has(status ?? '')

/** Whether the run is writing a reply. A run that only changes settings writes none. */
export const isRuntimeRunStreaming = (run: RunView | null | undefined) =>
  !!run && !run.configuration_only && isRuntimeRunActive(run.status)
