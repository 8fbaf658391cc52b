import { EventEmitter } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import type { WebSocket as ServerSocket } from 'ws'
import { Call } from '../server/core/call'
import type { Command } from '../server/core/control'
import { admit } from '../server/core/dispatch'
import { Failure, failureBody } from '../server/core/failure'
import type { Handler, SocketHandler } from '../server/core/route'
import { loadFamilies, Router } from '../server/core/router'
import { State } from '../server/core/state'
import { people } from '../server/world/accounts'
import { teams } from '../server/world/teams'
import type { Chance } from './chance'

const router = new Router()
const commands = new Map<string, Command>()
let isLoaded = false

async function loadRoutes() {
  if (isLoaded) return
  isLoaded = true
  await loadFamilies(router, commands, join(import.meta.dirname, '../server/routes'))
}

/** How a network treats what goes over it. */
export interface Weather {
  latencyMs: number
  /** One in so many requests fails on its way, before or after the server took it. */
  failsOneIn: number
  /** One in so many frames arrives twice, or after those that follow it. */
  garblesOneIn: number
}

export const FINE: Weather = { latencyMs: 20, failsOneIn: Infinity, garblesOneIn: Infinity }

const EVENTS_IN_ANY_ORDER =
  /"type":"(run_accepted|session_created|model_preference_settled|control_ack|runtime_delta)"/

/** The stand-in server itself, reached over a network that the test controls instead of over sockets. */
export class Network {
  weather = FINE
  isServerUp = true
  /** While true, new requests and connections get neither an answer nor an error. */
  isSilent = false
  /** How long the server takes to begin an answer, beyond the weather. */
  slownessMs = 0
  /** How fast a frame travels to the server. */
  uploadBytesPerMs = Infinity
  /** Counts the sockets that were opened. */
  connections = 0
  /** Called with every frame that the server sends, whether or not it arrives. */
  onServerFrame?: (frame: string) => void
  /** How much later than usual a frame reaches the page. */
  holdBack = (_frame: string) => 0
  /** Decides which calls fail on their way. */
  refuses = (_address: string) => false
  /** Lets a test change the server's frames. */
  rewrite = (frame: string) => frame
  /** Called with every frame that arrives. */
  trace?: (line: string) => void
  readonly state: State
  readonly #teamId: string
  readonly #lines = new Set<Line>()
  #streams = new AbortController()
  #deaths = 0

  private constructor(readonly chance: Chance) {
    const log = (line: string) => {
      if (!line.includes('failed with')) console.error(line)
    }
    this.state = new State({ files: '/tmp/tavro-any-order', password: 'secret', log })
    this.#teamId = [...teams(this.state).values()].find(({ members }) => members.has(people.elena))!.id
  }

  static async open(chance: Chance) {
    await loadRoutes()
    return new Network(chance)
  }

  /** Sends a frame of the server's on every connection. */
  say(frame: object) {
    for (const line of this.#lines) line.arrive(JSON.stringify(frame))
  }

  command(name: string, args: object) {
    return commands.get(name)!(args as never, this.state)
  }

  /** Restarts the server: connections and running replies are lost, the rest stays. */
  restartServer() {
    this.cutLines()
    this.state.restart()
  }

  cutLines() {
    for (const line of this.#lines) line.cut()
    this.#streams.abort()
    this.#streams = new AbortController()
  }

  /**
   * Breaks all connections silently, as sleep or a change of network does: they carry nothing more, and neither end is
   * told.
   */
  killLines() {
    this.#deaths += 1
    for (const line of this.#lines) line.isDead = true
    this.#lines.clear()
  }

  /** Answers the function that waits for each step of one exchange. It waits for ever once the connection is dead. */
  connection(): () => Promise<void> {
    const deaths = this.isSilent ? -1 : this.#deaths
    return () =>
      new Promise((resolve) => {
        const arrive = () => deaths === this.#deaths && resolve()
        setTimeout(arrive, this.chance.upTo(this.weather.latencyMs) + this.slownessMs / 2)
      })
  }

  #call(method: string, address: string, body: unknown, signal: AbortSignal) {
    const url = new URL(`/api/tavro${address}`, 'http://localhost')
    const match = router.match(method, url.pathname)
    if (!match) throw new Failure(404, 'http.not_found')
    const { route, plane, params } = match
    const call = new Call({
      state: this.state,
      request: { headers: {} } as IncomingMessage,
      requestId: 'request',
      url,
      plane,
      params,
      raw: Buffer.from(body === undefined ? '' : JSON.stringify(body)),
      signal,
      ticket: { userId: people.elena, teamId: this.#teamId },
    })
    admit(call, route, plane)
    return { call, handler: route.handler }
  }

  async request<Body>(method: string, address: string, body?: unknown): Promise<Body> {
    const delay = this.connection()
    await delay()
    const isLost = this.chance.oneIn(this.weather.failsOneIn)
    if (!this.isServerUp || this.refuses(address) || (isLost && this.chance.oneIn(2)))
      throw new TypeError('fetch failed')
    let answer: string
    try {
      const { call, handler } = this.#call(method, address, body, this.#streams.signal)
      answer = JSON.stringify((await (handler as Handler)(call)) ?? null)
    } catch (error) {
      if (!(error instanceof Failure)) throw error
      await delay()
      throw failureBody(error, 'data', 'request')
    }
    await delay()
    if (isLost) throw new TypeError('fetch failed')
    return JSON.parse(answer) as Body
  }

  async stream(address: string, signal: AbortSignal, onEvent: (event: never) => void) {
    const delay = this.connection()
    await delay()
    if (!this.isServerUp) throw new TypeError('fetch failed')
    const gone = eitherOf(signal, this.#streams.signal)
    const { call, handler } = this.#call('GET', address, undefined, gone)
    for await (const event of (handler as Handler)(call) as AsyncIterable<object>) {
      const text = JSON.stringify(event)
      await delay()
      if (gone.aborted) return
      onEvent(JSON.parse(text) as never)
    }
  }

  /** Opens a connection, which the page uses as a WebSocket. */
  connect(address: string): WebSocket {
    const line = new Line(this, () => this.#lines.delete(line))
    this.connections += 1
    line.isDead = this.isSilent
    if (!line.isDead) this.#lines.add(line)
    setTimeout(() => {
      if (line.isCut || line.isDead) return
      if (!this.isServerUp) return line.cut()
      const { call, handler } = this.#call('SOCKET', address, undefined, new AbortController().signal)
      line.open((server) => void (handler as SocketHandler)(call, server as unknown as ServerSocket))
    }, this.chance.upTo(this.weather.latencyMs))
    return line as unknown as WebSocket
  }
}

/**
 * Replaces `AbortSignal.any`, since Node keeps such a signal for good once it has a listener, and with it the whole
 * world.
 */
function eitherOf(...signals: AbortSignal[]) {
  const either = new AbortController()
  for (const signal of signals) {
    if (signal.aborted) either.abort(signal.reason)
    signal.addEventListener('abort', () => either.abort(signal.reason))
  }
  return either.signal
}

class Line extends EventTarget {
  readonly OPEN = 1
  readyState = 0
  isCut = false
  isDead = false
  readonly #server = new EventEmitter()
  readonly #arrivals = { server: 0, page: 0 }

  constructor(
    readonly network: Network,
    readonly onCut: () => void,
  ) {
    super()
  }

  open(serve: (server: EventEmitter) => void) {
    const server = Object.assign(this.#server, {
      bufferedAmount: 0,
      send: (text: string) => this.#toPage(text),
      terminate: () => this.cut(),
    })
    serve(server)
    this.readyState = 1
    this.dispatchEvent(new Event('open'))
  }

  send(text: string) {
    if (this.readyState !== 1) return
    this.#arrivals.server =
      Math.max(this.#arrivals.server, Date.now()) + Math.floor(text.length / this.network.uploadBytesPerMs)
    this.#carry('server', () => {
      this.network.trace?.(`-> ${text}`)
      this.#server.emit('message', Buffer.from(text), false)
    })
  }

  /** Closes the connection. What was sent before still arrives. */
  close() {
    this.readyState = 2
    setTimeout(() => this.cut(), this.#arrivals.server - Date.now())
  }

  cut() {
    if (this.isCut || this.isDead) return
    this.isCut = true
    this.onCut()
    this.#server.emit('close')
    setTimeout(() => {
      this.readyState = 3
      this.dispatchEvent(new Event('close'))
    })
  }

  arrive(text: string) {
    this.network.trace?.(`<- ${text}`)
    this.dispatchEvent(new MessageEvent('message', { data: text }))
  }

  #toPage(frame: string) {
    this.network.onServerFrame?.(frame)
    const text = this.network.rewrite(frame)
    const arrive = () => this.arrive(text)
    const { chance, weather, holdBack } = this.network
    const isGarbled = chance.oneIn(weather.garblesOneIn) && EVENTS_IN_ANY_ORDER.test(text)
    if (isGarbled) this.#carry('page', arrive, chance.upTo(300))
    if (!isGarbled || chance.oneIn(2)) this.#carry('page', arrive, holdBack(text))
  }

  /** Delivers in the order of sending, unless something is held back. */
  #carry(to: 'server' | 'page', arrive: () => void, heldBackMs = 0) {
    const { chance, weather, slownessMs } = this.network
    const now = Date.now()
    const latency = Math.ceil(chance.upTo(weather.latencyMs)) + (to === 'page' ? slownessMs : 0)
    const at = Math.max(now + latency, this.#arrivals[to])
    if (heldBackMs === 0) this.#arrivals[to] = at
    setTimeout(
      () => {
        if (!this.isCut && !this.isDead) arrive()
      },
      at + heldBackMs - now,
    )
  }
}
