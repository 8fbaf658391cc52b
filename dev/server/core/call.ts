import type { IncomingMessage } from 'node:http'
import { sessionUserId, type User, users } from '../world/accounts'
import { type Bot, botOf, permissionsOn } from '../world/bots'
import { type Team, memberTeam } from '../world/teams'
import { Failure } from './failure'
import type { Plane } from './route'
import type { State } from './state'

export interface CallParts {
  state: State
  request: IncomingMessage
  requestId: string
  url: URL
  plane: Plane
  params: Record<string, string>
  raw: Buffer
  signal: AbortSignal
  /** User and team of the ticket that opened a WebSocket. Other calls name their user by cookie. */
  ticket?: { userId: string; teamId: string }
}

/** One request, as its handler sees it. Reading `user`, `team` or `bot` refuses the call when there is none. */
export class Call<Described extends object = Record<string, unknown>> {
  readonly state: State
  readonly request: IncomingMessage
  readonly requestId: string
  readonly url: URL
  readonly params: Record<string, string>
  /** The body as it came. */
  readonly raw: Buffer
  /** Aborts when the caller has gone. */
  readonly signal: AbortSignal
  readonly #parts: CallParts

  constructor(parts: CallParts) {
    this.#parts = parts
    this.state = parts.state
    this.request = parts.request
    this.requestId = parts.requestId
    this.url = parts.url
    this.params = parts.params
    this.raw = parts.raw
    this.signal = parts.signal
  }

  get query(): URLSearchParams {
    return this.url.searchParams
  }

  header(name: string): string {
    const value = this.request.headers[name.toLowerCase()]
    return (Array.isArray(value) ? value[0] : value) ?? ''
  }

  cookie(name: string): string {
    for (const pair of this.header('cookie').split(';')) {
      const [key, ...value] = pair.trim().split('=')
      if (key === name) return value.join('=')
    }
    return ''
  }

  /** The user's id; empty when nobody is signed in. */
  get userId(): string {
    return this.#parts.ticket?.userId ?? sessionUserId(this.state, this.cookie(SESSION_COOKIE)) ?? ''
  }

  get user(): User {
    const user = users(this.state).get(this.userId)
    if (!user)
      throw new Failure(401, this.#parts.plane === 'control' ? 'SESSION_NOT_FOUND' : 'http.unauthorized')
    return user
  }

  get teamId(): string {
    return this.#parts.ticket?.teamId || this.header('x-team-id') || this.query.get('team_id') || ''
  }

  /** The team this call is about; the user is one of its members. */
  get team(): Team {
    return memberTeam(this.state, this.user, this.teamId, this.#parts.plane)
  }

  /** The bot that the path names, by id or by slug. */
  get bot(): Bot {
    const key = this.params.bot_id ?? this.params.id ?? ''
    const bot = botOf(this.state, this.team.id, key)
    if (!bot || permissionsOn(bot, this.user).length === 0) throw new Failure(404, 'bot.not_found')
    return bot
  }

  /** The JSON body, typed by the operation's schema. The named fields must be there and not blank. */
  body<Body extends object = Described>(...required: (keyof NoInfer<Body> & string)[]): Body {
    const value = this.#parseBody()
    for (const field of required) {
      const given = value[field]
      if (given === undefined || given === null || (typeof given === 'string' && given.trim() === '')) {
        throw this.#parts.plane === 'control'
          ? new Failure(400, 'INVALID_ARGUMENT', { field })
          : new Failure(400, 'request.field_required', { field })
      }
    }
    return value as Body
  }

  #parseBody(): Record<string, unknown> {
    if (this.raw.length === 0) return {}
    let value: unknown
    try {
      value = JSON.parse(this.raw.toString('utf8'))
    } catch {
      throw new Failure(400, this.#parts.plane === 'control' ? 'CODEC' : 'http.bad_request')
    }
    if (typeof value !== 'object' || value === null || Array.isArray(value)) {
      throw new Failure(400, this.#parts.plane === 'control' ? 'CODEC' : 'http.bad_request')
    }
    return value as Record<string, unknown>
  }

  /** A multipart body. */
  async form(): Promise<FormData> {
    try {
      return await new Response(new Uint8Array(this.raw), {
        headers: { 'Content-Type': this.header('content-type') },
      }).formData()
    } catch {
      throw new Failure(400, this.#parts.plane === 'control' ? 'CODEC' : 'http.bad_request')
    }
  }

  /** The events of a topic from now on, until the caller has gone. */
  listen<Event extends object = object>(topic: string) {
    return this.state.topics.listen(topic, this.signal) as AsyncIterableIterator<Event>
  }

  /** Waits; false when the caller went away meanwhile. */
  pause(ms: number): Promise<boolean> {
    return new Promise((resolve) => {
      const finish = () => {
        clearTimeout(timer)
        this.signal.removeEventListener('abort', finish)
        resolve(!this.signal.aborted)
      }
      const timer = setTimeout(finish, this.signal.aborted ? 0 : ms)
      this.signal.addEventListener('abort', finish)
    })
  }
}

export const SESSION_COOKIE = 'tavro_session'
