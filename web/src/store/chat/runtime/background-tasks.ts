/**
 * The commands and agents that a bot left running. Reports on them come with tool calls and with the events of the
 * history, in any order; each task has one state, which every tool call and status row of it shows.
 */
import { shallowReactive } from 'vue'
import { taskIdFromToolBlock } from '../tool-results'
import { asRecord, pickRawString, pickString, trimmedText } from '@/utils/records'
import { isSameValue } from '../same-value'
import type { BackgroundTask, ChatMessage, ToolCallBlock } from '../types'

const OUTPUT_TAIL_LENGTH = 4096

const STATUS_OF_WORD: Record<string, string> = {
  background_started: 'running',
  auto_backgrounded: 'running',
  started: 'running',
  output: 'running',
  running: 'running',
  queued: 'queued',
  queue: 'queued',
  complete: 'completed',
  completed: 'completed',
  success: 'completed',
  succeeded: 'completed',
  error: 'failed',
  failed: 'failed',
  failure: 'failed',
  stalled: 'stalled',
  killed: 'killed',
  cancelled: 'killed',
  canceled: 'killed',
  unknown: 'unknown',
}
const ACTIVE_STATUSES = new Set(['running', 'queued', 'stalled'])
const FINAL_STATUSES = new Set(['completed', 'failed', 'killed'])

/** The status that a report's word stands for. Empty when the word is unknown, even if the event is not. */
export function normalizeBackgroundStatus(status?: string, event?: string): string {
  const word = (status || event || '').trim().toLowerCase()
  return Object.hasOwn(STATUS_OF_WORD, word) ? STATUS_OF_WORD[word]! : ''
}

export function normalizeBackgroundTask(
  record: Record<string, unknown> | null | undefined,
  eventType?: string,
): BackgroundTask | undefined {
  const fields = asRecord(record)
  const taskId = pickString(fields, 'task_id')
  if (!taskId) return undefined
  const event = pickString(fields, 'event') || trimmedText(eventType)
  const status = normalizeBackgroundStatus(pickString(fields, 'status'), event) || 'running'
  return withoutGaps({
    taskId,
    status,
    event,
    botId: pickString(fields, 'bot_id'),
    sessionId: pickString(fields, 'session_id'),
    command: pickString(fields, 'command'),
    agentId: pickString(fields, 'agent_id'),
    agentSessionId: pickString(fields, 'agent_session_id'),
    outputFile: pickString(fields, 'output_file'),
    outputTail: pickRawString(fields, 'output_tail', 'tail'),
    stream: pickString(fields, 'stream'),
    chunk: pickRawString(fields, 'chunk'),
    exitCode: typeof fields.exit_code === 'number' ? fields.exit_code : undefined,
    duration: pickString(fields, 'duration'),
    stalled: fields.stalled === true || status === 'stalled',
  })
}

/** Drops undefined and empty fields. False and 0 stay. */
const withoutGaps = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== ''),
  ) as Fields

export const isBackgroundTaskActive = (task: BackgroundTask | undefined) =>
  task !== undefined && ACTIVE_STATUSES.has(normalizeBackgroundStatus(task.status, task.event))

/** Whether the report is older than the known state. Tool calls carry no time, so a finished task stays finished. */
function isOutdated(report: BackgroundTask, known: BackgroundTask): boolean {
  if (report.reportedAt && known.reportedAt && report.reportedAt !== known.reportedAt) {
    return report.reportedAt < known.reportedAt
  }
  return FINAL_STATUSES.has(known.status) && isBackgroundTaskActive(report)
}

/** Merges a report into a task's state. An outdated report only fills gaps. */
export function mergeBackgroundTask(
  existing: BackgroundTask | undefined,
  incoming: BackgroundTask,
): BackgroundTask {
  if (existing && isOutdated(incoming, existing)) return { ...incoming, ...withoutGaps(existing) }
  const merged = { ...existing, ...withoutGaps(incoming) }
  if (!incoming.outputTail && incoming.chunk && !isRepeated(incoming, existing)) {
    merged.outputTail = (existing?.outputTail ?? '') + incoming.chunk
  }
  if (merged.outputTail) merged.outputTail = merged.outputTail.slice(-OUTPUT_TAIL_LENGTH)
  merged.status = normalizeBackgroundStatus(merged.status, merged.event) || merged.status || 'running'
  merged.stalled ||= merged.status === 'stalled'
  return merged
}

/** Whether this piece of output was added before: the history is read again and again. */
const isRepeated = (report: BackgroundTask, known: BackgroundTask | undefined) =>
  report.reportedAt !== undefined && report.reportedAt === known?.reportedAt && report.chunk === known.chunk

/** Changes the block in place: only for a block that no view shows yet. */
export function mergeBackgroundTaskIntoToolBlock(block: ToolCallBlock, task: BackgroundTask): void {
  const merged = mergeBackgroundTask(block.backgroundTask, task)
  block.backgroundTask = merged
  block.running = isBackgroundTaskActive(merged)
  block.done = !block.running
  block.background_task = withoutGaps({
    task_id: merged.taskId,
    status: merged.status,
    event: merged.event,
    bot_id: merged.botId,
    session_id: merged.sessionId,
    command: merged.command,
    output_file: merged.outputFile,
    output_tail: merged.outputTail,
    stream: merged.stream,
    chunk: merged.chunk,
    exit_code: merged.exitCode,
    duration: merged.duration,
    stalled: merged.stalled,
  })
}

/** Updates the tool calls of these tasks. Tool calls that are up to date stay the same objects. */
function showTasksInTools(tasks: ReadonlyMap<string, BackgroundTask>, turns: readonly ChatMessage[]) {
  for (const turn of turns) {
    if (turn.role !== 'assistant') continue
    turn.messages.forEach((block, index) => {
      if (block.type !== 'tool') return
      const task = tasks.get(taskIdFromToolBlock(block))
      if (!task) return
      const next = { ...block }
      mergeBackgroundTaskIntoToolBlock(next, task)
      if (!isSameValue(next, block)) turn.messages = turn.messages.with(index, next)
    })
  }
}

/** Shows the latest state that any status row of these turns knows in all rows and tool calls of its task. */
export function reconcileBackgroundTasksInMessages(turns: readonly ChatMessage[]): void {
  const rows = turns.filter((turn) => turn.role === 'system')
  if (rows.length === 0) return
  const latest = new Map<string, BackgroundTask>()
  for (const { backgroundTask: task } of rows) {
    const known = latest.get(task.taskId)
    if (!known || !isOutdated(task, known)) latest.set(task.taskId, task)
  }
  for (const row of rows) row.backgroundTask = latest.get(row.backgroundTask.taskId)!
  showTasksInTools(latest, turns)
}

/** The latest known state of every background task, whichever way its events came in. */
export interface BackgroundTaskTracker {
  rememberBackgroundTask: (task: BackgroundTask) => BackgroundTask
  applyPendingBackgroundEventsToTool: (block: ToolCallBlock) => void
  clearBackgroundTasks: () => void
  backgroundTaskFor: (taskId: string) => BackgroundTask | undefined
}

export function createBackgroundTaskTracker(): BackgroundTaskTracker {
  const tasks = shallowReactive(new Map<string, BackgroundTask>())
  const backgroundTaskFor = (taskId: string) => tasks.get(taskId.trim())
  return {
    rememberBackgroundTask(task) {
      const merged = mergeBackgroundTask(tasks.get(task.taskId), task)
      tasks.set(task.taskId, merged)
      return merged
    },
    applyPendingBackgroundEventsToTool(block) {
      const task = backgroundTaskFor(taskIdFromToolBlock(block))
      if (task) mergeBackgroundTaskIntoToolBlock(block, task)
    },
    clearBackgroundTasks: () => tasks.clear(),
    backgroundTaskFor,
  }
}

/** A task as the pill for off-screen work sees it. */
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

/** Sums up the tasks that are out of sight: the running ones if there are any, else the finished ones. */
export function computeBgTaskPill(beacons: readonly BgTaskBeacon[]): BgTaskPill | undefined {
  const hidden = beacons.filter(({ visible }) => !visible)
  const active = hidden.filter(({ phase }) => phase === 'active')
  const last = active.at(-1)
  if (last) return { tone: 'running', count: active.length, latestLine: last.latestLine }
  return hidden.length > 0 ? { tone: 'done', count: hidden.length, latestLine: '' } : undefined
}
