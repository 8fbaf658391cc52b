/*
 * Carries the chat over a web socket, with one ChatConnection for each socket. Text frames are
 * parsed, checked against REQUIRED and dispatched by type: to start a run, to control one, or to
 * follow a session's live updates. Failures go back as error frames and leave the connection open.
 * Followed sessions hold a reference to the connection's follower, so it has to be taken out again
 * on unsubscribe and on close.
 */
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import type { ChatClientFrame, ChatServerFrame } from '@/store/chat/types'
import { controlRun } from '../chat/controls'
import { type Follower, type LiveSession, liveSession } from '../chat/live'
import { setPace } from '../chat/pace'
import { invocationOf, requestRun, type RunFrame } from '../chat/requests'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { dataPlane, socket } from '../core/route'
import type { State } from '../core/state'
import { users } from '../world/accounts'
import { bots } from '../world/bots'
import { chatOf, namedChat } from '../world/chats'

/** A client for which more than this piles up starts again from a snapshot. */
const BACKLOG_BYTES = 16 * 1024 * 1024

export default dataPlane(
  socket('/bots/{bot_id}/web/ws', { needs: 'chat' }, (call, line) => {
    const connection = new ChatConnection(call, line)
    line.on('message', (data, isBinary) => {
      if (!isBinary) connection.receive(String(data as Buffer))
    })
    line.on('close', () => connection.close())
  }),
)

/**
 * Actions that take the server state directly and need no connection.
 */
export const commands = {
  /**
   * How fast replies are written: `{"factor": 0}` is at once, 1 as usual. With `"tasks": 1000`, what they leave behind in
   * the background goes on for hours.
   */
  pace: ({ factor, tasks }: { factor: number; tasks?: number }, state: State) =>
    setPace(state, factor, tasks),
  /** Sends a message as if from another window: `{"session": ID or title, "text": "plain"}`. */
  message: ({ session, text }: { session: string; text: string }, state: State) => {
    const chat = namedChat(state, session)
    const bot = bots(state).get(chat.record.bot_id)
    const user = users(state).get(chat.record.created_by_user_id)
    const frame = { type: 'message', invocation_id: randomUUID(), composer_scope: '', text } as const
    // Runs as the user who began the chat, and yields undefined if that user or the bot no longer
    // exists.
    return bot && user && requestRun(state, bot, user, { ...frame, session_id: chat.record.id })
  },
}

/** The text fields that a frame of each type must have. */
const REQUIRED: Record<ChatClientFrame['type'], string[]> = {
  message: ['invocation_id', 'text'],
  retry_message: ['invocation_id', 'session_id', 'turn_id'],
  edit_message: ['invocation_id', 'session_id', 'turn_id', 'text'],
  abort: ['control_id', 'session_id', 'run_id'],
  tool_approval_response: ['control_id', 'session_id', 'run_id', 'decision_id', 'decision'],
  user_input_response: ['control_id', 'session_id', 'run_id', 'decision_id'],
  runtime_subscribe: ['session_id'],
  runtime_unsubscribe: ['session_id'],
}

/** The chat connection of one window. */
class ChatConnection {
  /**
   * The live sessions by session id, kept so that the follower can be removed from each later.
   */
  readonly #followed = new Map<string, LiveSession>()
  readonly #follower: Follower

  constructor(
    readonly call: Call,
    readonly line: WebSocket,
  ) {
    this.#follower = {
      // The frame is sent first and the backlog measured after it; false tells the caller that
      // this client has fallen too far behind.
      send(frame) {
        line.send(frame)
        return line.bufferedAmount < BACKLOG_BYTES
      },
      cut: () => line.terminate(),
    }
  }

  receive(text: string) {
    let frame: Partial<RunFrame> = {}
    try {
      // The text null is valid JSON, so it is turned into an empty object, which then fails the
      // check below like any frame without a type.
      frame = (JSON.parse(text) ?? {}) as RunFrame
      const required = REQUIRED[frame.type as RunFrame['type']]
      const fields = frame as Record<string, unknown>
      // An unknown type has no entry in REQUIRED, which makes the test undefined and refuses the
      // frame as well.
      if (!required?.every((name) => typeof fields[name] === 'string')) {
        throw new Failure(400, 'http.bad_request')
      }
      this.#handle(frame as ChatClientFrame)
    } catch (error) {
      if (!(error instanceof Failure)) this.call.state.log(`A chat frame failed: ${(error as Error).stack}`)
      const code = error instanceof Failure ? error.code : 'internal'
      // If parsing failed, frame is still the empty object and the error goes out without these
      // ids.
      const { invocation_id, session_id } = frame
      this.#send({ type: 'error', code, invocation_id, session_id, request_id: this.call.requestId })
    }
  }

  close() {
    for (const live of this.#followed.values()) live.followers.delete(this.#follower)
  }

  #handle(frame: ChatClientFrame) {
    switch (frame.type) {
      case 'message':
      case 'retry_message':
      case 'edit_message':
        return this.#ask(frame)
      case 'abort':
      case 'tool_approval_response':
      case 'user_input_response':
        return this.#send(controlRun(this.call.state, this.call.bot, frame))
      case 'runtime_subscribe':
        return this.#follow(frame.session_id)
      case 'runtime_unsubscribe':
        this.#followed.get(frame.session_id)?.followers.delete(this.#follower)
        this.#followed.delete(frame.session_id)
    }
  }

  #ask(frame: RunFrame) {
    const { state, bot, user } = this.call
    const text = frame.type === 'message' ? frame.text : ''
    // Two texts play out network trouble. This one is swallowed with no run and no answer, while
    // "drop early" starts the run and then cuts the line before answering.
    if (text === 'ignore') return
    // Has to be asked before requestRun, since afterwards the invocation of this very request
    // could be found. A client that reconnects and repeats "drop early" thus gets its answers.
    const isRepeated = invocationOf(state, user, frame.invocation_id) !== undefined
    const answers = requestRun(state, bot, user, frame)
    if (text === 'drop early' && !isRepeated) return this.line.terminate()
    for (const answer of answers) this.#send(answer)
  }

  #follow(sessionId: string) {
    const { state, bot } = this.call
    // Called only for its check, so that a session which can't be found for this bot fails before
    // a live session is set up.
    chatOf(state, bot, sessionId)
    const live = liveSession(state, bot.id, sessionId)
    // Noted before following starts, so that close() can find the session whatever happens next.
    this.#followed.set(sessionId, live)
    live.follow(this.#follower)
  }

  #send(frame: ChatServerFrame) {
    this.line.send(JSON.stringify(frame))
  }
}
