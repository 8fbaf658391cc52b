/*
 * Opens a WebSocket as a given caller and turns its frames into things a test can wait for. Each
 * incoming message is parsed, kept in `frames`, applied to the run of its session and then shown
 * to the waiting watchers. All the waiting methods build on `until`, which checks its condition
 * again after each frame.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { applyRunPatch } from '@/store/chat/runtime/run-patch'
import { readServerFrame } from '@/store/chat/wire/server-frames'
import type { ChatClientFrame, ChatServerFrame, RunView } from '@/store/chat/types'
import type { startTestServer } from '../testing'

type Caller = ReturnType<Awaited<ReturnType<typeof startTestServer>>['as']>
type Frame<Type> = Extract<ChatServerFrame, { type: Type }>

/** A simple client for a bot's chats: it sends messages, follows sessions and keeps every frame. */
export async function openChat(caller: Caller, botId: string) {
  const line = caller.socket(`/api/tavro/bots/${botId}/web/ws`)
  const frames: ChatServerFrame[] = []
  const runs = new Map<string, RunView | null>()
  const watchers = new Set<() => void>()
  line.on('message', (data) => {
    const frame = readServerFrame(String(data as Buffer))
    if (!frame) throw new Error(`the client would drop ${String(data as Buffer)}`)
    frames.push(frame)
    // A snapshot replaces what is known of the session's run; a delta is applied to the last known
    // run, or to `null` when there is none.
    if (frame.type === 'runtime_snapshot') runs.set(frame.session_id, frame.snapshot.current_run_view)
    if (frame.type === 'runtime_delta') {
      runs.set(frame.session_id, applyRunPatch(runs.get(frame.session_id) ?? null, frame.delta))
    }
    // A satisfied watcher removes itself during this loop, which a Set allows.
    for (const watch of watchers) watch()
  })
  await once(line, 'open')

  /** Waits until `find` answers something. The test's own time limit ends a wait in vain. */
  const until = <Found>(find: () => Found | undefined | false) =>
    new Promise<Found>((resolve) => {
      const watch = () => {
        // Any falsy answer means "not yet", so a `find` that answers 0 or an empty text would wait
        // on.
        const found = find()
        if (!found) return
        watchers.delete(watch)
        resolve(found)
      }
      // Added before the first check, so that a condition which already holds can remove its
      // watcher again. The check right away is needed because the awaited frame may have come
      // earlier.
      watchers.add(watch)
      watch()
    })

  const send = (frame: ChatClientFrame) => line.send(JSON.stringify(frame))
  return {
    frames,
    send,
    closed: once(line, 'close'),
    close: () => line.close(),
    /** The run of the session as this window knows it. */
    run: (sessionId: string) => runs.get(sessionId) ?? undefined,
    until,
    // Searches from the oldest frame on, so a second wait for the same type gets the same frame
    // again unless `fits` tells them apart.
    frame: <Type extends ChatServerFrame['type']>(
      type: Type,
      fits: (frame: Frame<Type>) => boolean = () => true,
    ) =>
      until(() =>
        frames.find((frame): frame is Frame<Type> => frame.type === type && fits(frame as Frame<Type>)),
      ),
    follow: (session_id: string) => send({ type: 'runtime_subscribe', session_id }),
    /** Sends a message and answers how it was accepted. */
    async say(text: string, session_id?: string, invocation_id: string = randomUUID()) {
      // The invocation id ties the acceptance to this message, even when several are under way.
      send({ type: 'message', invocation_id, composer_scope: 'chat', text, session_id })
      const accepted = await until(() =>
        frames.find(
          (frame): frame is Frame<'run_accepted'> =>
            frame.type === 'run_accepted' && frame.invocation_id === invocation_id,
        ),
      )
      return { ...accepted, session_id: accepted.session_id ?? '', run_id: accepted.run_id ?? '' }
    },
    ended: (sessionId: string, runId: string) =>
      until(() => {
        const run = runs.get(sessionId)
        const hasEnded = ['completed', 'aborted', 'errored', 'lost'].includes(run?.status ?? '')
        // Only the latest run of a session is kept. The id check stops an earlier finished run
        // from counting, but a run that a later one has already replaced is no longer found.
        return run?.run_id === runId && hasEnded && run
      }),
  }
}
