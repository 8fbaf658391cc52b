/*
 * Gathers the file changes made by ended tool calls, or marked by hand, and reports them together
 * 150 ms after the first. A change opens a batch or joins the open one; when its timer fires, the
 * batch is published through the refs, unless another bot is shown by then. A batch either names
 * its paths or says that anything may have changed. The last change is replaced by each report,
 * while the events per file add up until a bot switch or reset.
 */
import { type Ref, ref, type ShallowRef, shallowRef } from 'vue'
import { asRecord, optionalText } from '@/utils/records'
import type { ChatSelection, FsChangeEvent, ToolCallBlock, UIMessage } from '../types'

const FS_MUTATING_TOOLS = ['write', 'edit', 'apply_patch', 'exec']
const FS_CHANGED_DEBOUNCE_MS = 150

export type FsChangeBeaconDeps = Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>

export interface FsChange {
  at: number
  /** Null when anything may have changed. */
  paths: ReadonlySet<string> | null
}

/** Tells file views which paths of the bot's workspace its tool calls changed. */
export interface FsChangeBeacon {
  /**
   * The time of the last report in milliseconds, 0 before the first; a bot switch leaves it as it
   * is.
   */
  readonly fsChangedAt: Readonly<Ref<number>>
  readonly lastFsChange: Readonly<ShallowRef<FsChange | null>>
  readonly lastFsEvents: Readonly<ShallowRef<ReadonlyMap<string, FsChangeEvent>>>
  bumpFsChangedAtIfFsMutation: (block: UIMessage) => void
  /** Without a path anything may have changed. */
  markFsChanged: (path?: string) => void
  /**
   * Looks at the latest report only, so a path named in an earlier one no longer counts.
   */
  affectsPath: (path: string) => boolean
  fsEventForPath: (path: string) => FsChangeEvent | undefined
  cancelPendingFsBump: () => void
  resetFsBeacon: () => void
  clearFsForBotSwitch: () => void
}

/** The changes that are reported together. */
interface Batch {
  botId: string | null
  /**
   * Once null it stays null for the whole batch, whatever paths follow.
   */
  paths: Set<string> | null
  events: Map<string, FsChangeEvent>
  timer: ReturnType<typeof setTimeout>
}

export function createFsChangeBeacon({ currentBotId, sessionId }: FsChangeBeaconDeps): FsChangeBeacon {
  const fsChangedAt = ref(0)
  const lastFsChange = shallowRef<FsChange | null>(null)
  const lastFsEvents = shallowRef<ReadonlyMap<string, FsChangeEvent>>(new Map())
  const seenToolCalls = new Set<string>()
  let batch: Batch | undefined

  /** Changes join the open batch without putting it off, so a busy bot can't keep file views waiting. */
  const openBatch = (): Batch =>
    (batch ??= {
      botId: currentBotId.value,
      paths: new Set(),
      events: new Map(),
      timer: setTimeout(report, FS_CHANGED_DEBOUNCE_MS),
    })

  function report() {
    const due = batch
    // Closed before the bot is compared, so that the next change opens a new batch even if this
    // one is dropped.
    batch = undefined
    if (!due || due.botId !== currentBotId.value) return
    const at = Date.now()
    // A shallowRef notices a new map, not a change inside the old one. For a path in both, the
    // newer event wins.
    if (due.events.size > 0) lastFsEvents.value = new Map([...lastFsEvents.value, ...due.events])
    lastFsChange.value = { at, paths: due.paths }
    // Set last, so that whoever reacts to the time finds the paths and events already in place.
    fsChangedAt.value = at
  }

  function markFsChanged(path?: string) {
    const open = openBatch()
    if (path) open.paths?.add(path)
    else open.paths = null
  }

  function bumpFsChangedAtIfFsMutation(block: UIMessage) {
    if (block.type !== 'tool' || block.running || !FS_MUTATING_TOOLS.includes(block.name)) return
    const toolCallId = block.tool_call_id ?? ''
    if (seenToolCalls.has(toolCallId)) return
    // An empty id is not remembered, or every later call without one would be taken for a repeat.
    if (toolCallId) seenToolCalls.add(toolCallId)
    const change = fileChange(block)
    if (change) {
      const event = { at: Date.now(), toolCallId, sessionId: sessionId.value ?? '', ...change }
      openBatch().events.set(event.path, event)
    }
    // A call without a known path, such as a command, marks everything as changed.
    markFsChanged(change?.path)
  }

  function cancelPendingFsBump() {
    clearTimeout(batch?.timer)
    batch = undefined
  }

  function clearFsForBotSwitch() {
    cancelPendingFsBump()
    lastFsChange.value = null
    lastFsEvents.value = new Map()
    seenToolCalls.clear()
  }

  return {
    fsChangedAt,
    lastFsChange,
    lastFsEvents,
    bumpFsChangedAtIfFsMutation,
    markFsChanged,
    affectsPath(path) {
      const change = lastFsChange.value
      // No report yet gives false; a report whose paths are null gives true for every path.
      return change !== null && (change.paths?.has(path) ?? true)
    },
    fsEventForPath: (path) => lastFsEvents.value.get(path),
    cancelPendingFsBump,
    resetFsBeacon() {
      clearFsForBotSwitch()
      fsChangedAt.value = 0
    },
    clearFsForBotSwitch,
  }
}

/** What a call did to one file; none when it may have changed any. */
function fileChange({
  name,
  input,
}: ToolCallBlock): Omit<FsChangeEvent, 'at' | 'toolCallId' | 'sessionId'> | undefined {
  const { path, content, old_text, new_text } = asRecord(input)
  // A relative path can't be matched with the absolute ones, so the call counts as one that may
  // have changed any file.
  if (typeof path !== 'string' || !path.startsWith('/')) return undefined
  if (name === 'write') return { path, kind: name, writeContent: optionalText(content) }
  if (name === 'edit')
    return { path, kind: name, editOldText: optionalText(old_text), editNewText: optionalText(new_text) }
  return undefined
}
