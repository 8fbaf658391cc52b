/*
 * Declares the shapes of background-task state and the functions that work on it. A tracker takes
 * in tasks and brings them to tool blocks and turns, while beacons of single tasks are the input
 * from which a pill is made. Each function passes its name, with the arguments it gets, to
 * notBuiltYet and returns the result.
 */
import { notBuiltYet } from './not-built-yet'
import type { BackgroundTask, ChatMessage, ToolCallBlock } from './types'

/** The latest known state of every background task, whichever way its events came in. */
export interface BackgroundTaskTracker {
  /**
   * Takes a task and gives one back, so callers should go on with the returned object and not
   * assume that it is the one they passed.
   */
  rememberBackgroundTask: (task: BackgroundTask) => BackgroundTask
  applyPendingBackgroundEventsToTool: (block: ToolCallBlock) => void
  mergeBackgroundTaskIntoMatchingTools: (task: BackgroundTask, turns: readonly ChatMessage[]) => void
  clearBackgroundTasks: () => void
  /**
   * Undefined is part of the contract: callers must expect an id with no known task.
   */
  backgroundTaskFor: (taskId: string) => BackgroundTask | undefined
}

export function createBackgroundTaskTracker(): BackgroundTaskTracker {
  return notBuiltYet('createBackgroundTaskTracker')
}

/** One task as the pill for off-screen work sees it. */
export interface BgTaskBeacon {
  taskId: string
  phase: 'active' | 'done'
  visible: boolean
  latestLine: string
  scrollIntoView: () => void
}

export interface BgTaskPill {
  tone: 'running' | 'done'
  count: number
  latestLine: string
}

export function computeBgTaskPill(beacons: readonly BgTaskBeacon[]): BgTaskPill | undefined {
  return notBuiltYet('computeBgTaskPill', beacons)
}

export function normalizeBackgroundStatus(status?: string, event?: string): string {
  return notBuiltYet('normalizeBackgroundStatus', status, event)
}

export function normalizeBackgroundTask(
  record: Record<string, unknown> | null | undefined,
  eventType?: string,
): BackgroundTask | undefined {
  return notBuiltYet('normalizeBackgroundTask', record, eventType)
}

export function isBackgroundTaskActive(task: BackgroundTask | undefined): boolean {
  return notBuiltYet('isBackgroundTaskActive', task)
}

export function mergeBackgroundTask(
  existing: BackgroundTask | undefined,
  incoming: BackgroundTask,
): BackgroundTask {
  return notBuiltYet('mergeBackgroundTask', existing, incoming)
}

export function mergeBackgroundTaskIntoToolBlock(block: ToolCallBlock, task: BackgroundTask): void {
  return notBuiltYet('mergeBackgroundTaskIntoToolBlock', block, task)
}

export function reconcileBackgroundTasksInMessages(turns: readonly ChatMessage[]): void {
  return notBuiltYet('reconcileBackgroundTasksInMessages', turns)
}
