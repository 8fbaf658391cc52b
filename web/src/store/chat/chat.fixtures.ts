/** Builders for the data of the chat store's tests. */
import type {
  ReasoningBlock,
  RuntimeDelta,
  RuntimeDeltaFrame,
  RuntimeSnapshotFrame,
  RunView,
  SteerTurn,
  TextBlock,
  ToolCallBlock,
  UITurn,
} from './types'

export const text = (id: number, content = `text ${id}`): TextBlock => ({ id, type: 'text', content })

export const reasoning = (id: number, content = `thought ${id}`): ReasoningBlock => ({
  id,
  type: 'reasoning',
  content,
})

/**
 * A running call unless `fields` says otherwise: they are spread last, so they win over the
 * defaults, as in the other builders that take them.
 */
export const tool = (id: number, fields: Partial<ToolCallBlock> = {}): ToolCallBlock => ({
  id,
  type: 'tool',
  name: 'exec',
  running: true,
  ...fields,
})

export const runView = (fields: Partial<RunView> = {}): RunView => ({
  run_id: 'run',
  turn_id: 'turn',
  turn_position: 1,
  status: 'running',
  messages: [],
  started_at: '2024-01-02T03:04:05.000Z',
  ...fields,
})

/**
 * The default times tell a story in order: the question comes five seconds before `runView`
 * starts, and a `steer` 55 seconds after it.
 */
export const userTurn = (turn_id: string, fields: Partial<UITurn> = {}): UITurn => ({
  role: 'user',
  turn_id,
  text: `question ${turn_id}`,
  timestamp: '2024-01-02T03:04:00.000Z',
  ...fields,
})

export const steer = (item_id: string, fields: Partial<SteerTurn> = {}): SteerTurn => ({
  item_id,
  status: 'applied',
  after_message_id: 0,
  text: `steer ${item_id}`,
  timestamp: '2024-01-02T03:05:00.000Z',
  ...fields,
})

/**
 * Leaving out `run` gives a running one, whereas an explicit null is kept and means that no run is
 * current.
 */
export const snapshot = (
  seq: number,
  run: RunView | null = runView(),
  { epoch = 'epoch', session_id = 'session' } = {},
): RuntimeSnapshotFrame => ({
  type: 'runtime_snapshot',
  session_id,
  epoch,
  seq,
  snapshot: { bot_id: 'bot', current_run_view: run },
})

/**
 * Shares its default epoch and session with `snapshot`, so the two line up unless a test overrides
 * one of them.
 */
export const delta = (
  seq: number,
  change: RuntimeDelta = {},
  { epoch = 'epoch', session_id = 'session' } = {},
): RuntimeDeltaFrame => ({ type: 'runtime_delta', session_id, epoch, seq, delta: change })

/** A piece of a reply that is being written. */
export const written = (content: string, id = 0): RuntimeDelta => ({
  message_appends: [{ id, type: 'text', content }],
})

/** Overrides for a factory's collaborators, which a test may give in part. */
export type Changes<Deps> = {
  /**
   * A function can only be replaced whole; a collaborator object may be given in part.
   */
  [Name in keyof Deps]?: Deps[Name] extends (...args: never) => unknown ? Deps[Name] : Partial<Deps[Name]>
}

/**
 * Returns a new object and leaves `deps` as it was. Merging goes one level deep: for `{ api: { a,
 * b } }`, the change `{ api: { a: x } }` gives `{ api: { a: x, b } }`, but anything nested inside
 * `a` is replaced, not merged.
 */
export const withChanges = <Deps extends object>(deps: Deps, changes: Changes<Deps>): Deps => {
  const changed = Object.entries(changes).map(([name, change]) => {
    const part: unknown = deps[name as keyof Deps]
    // The present part decides, not the change: objects are merged by a spread, which copies own
    // enumerable properties only, and functions or plain values are swapped.
    return [name, typeof part === 'object' ? { ...part, ...(change as object) } : change]
  })
  return { ...deps, ...Object.fromEntries(changed) }
}
