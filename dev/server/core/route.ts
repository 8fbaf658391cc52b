import type { Operations } from '@tavro/sdk'
import type { WebSocket } from 'ws'
import type { BotPermission } from '../world/bots'
import type { Call } from './call'
import type { Reply } from './reply'

/**
 * The names in braces of a path template: `/bots/{bot_id}/schedule/{id}` has `bot_id` and `id`. `{path...}` at the end
 * takes slashes too.
 */
export type PathParams<Path extends string> = Path extends `${string}{${infer Name}}${infer Rest}`
  ? { [Key in Name extends `${infer Plain}...` ? Plain : Name]: string } & PathParams<Rest>
  : unknown

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'HEAD' | 'OPTIONS'

/** `data` lies under /api/tavro, `control` under /api/v1, `site` paths are whole. */
export type Plane = 'data' | 'control' | 'site'

export interface RouteOptions {
  /** Answers without a session. Reading `call.user` still asks for one. */
  open?: boolean
  /** The permission that the user needs on the bot in the path. Without it, any permission is enough. */
  needs?: BotPermission
  /** Answers at other names of this server only, such as `/^\w+\.browser\.localhost$/`. */
  host?: RegExp
}

/**
 * What a handler returns is the answer: a value as JSON, nothing as 204, a `Reply` as it stands, and the events of an
 * `async function*` as an event stream. The first event is awaited before the answer begins: a `Failure` thrown until
 * then is a plain refusal, a later one an "error" event.
 */
export type Handler = (call: Call) => unknown
export type SocketHandler = (call: Call, socket: WebSocket) => void | Promise<void>

export interface Route {
  method: Method | 'SOCKET'
  path: string
  options: RouteOptions
  handler: Handler | SocketHandler
}

export interface Family {
  plane: Plane
  routes: Route[]
}

/** The types of an operation in the client's documents. These have no paths of other planes, which take anything. */
type Described<Name extends string> = Name extends keyof Operations
  ? Operations[Name]
  : { body: unknown; answer: unknown }
type BodyOf<Name extends string> =
  NonNullable<Described<Name>['body']> extends infer Body extends object
    ? [keyof Body] extends [never]
      ? Record<string, unknown>
      : Body
    : Record<string, unknown>
type Answer<Value> = Value | Reply | Promise<Value | Reply> | AsyncGenerator<Value>

type PathCall<Path extends string, Body extends object = Record<string, unknown>> = Call<Body> & {
  params: PathParams<Path>
}
type PathHandler<Verb extends Method, Path extends string> = (
  call: PathCall<Path, BodyOf<`${Verb} ${Path}`>>,
) => Answer<Described<`${Verb} ${Path}`>['answer']>
type PathSocketHandler<Path extends string> = (
  call: PathCall<Path>,
  socket: WebSocket,
) => void | Promise<void>

const verb =
  <Verb extends Method>(method: Verb) =>
  <const Path extends string>(
    path: Path,
    ...rest: [PathHandler<Verb, Path>] | [RouteOptions, PathHandler<Verb, Path>]
  ): Route => ({
    method,
    path,
    options: rest.length === 2 ? rest[0] : {},
    handler: rest[rest.length - 1] as Handler,
  })

export const get = verb('GET')
export const post = verb('POST')
export const put = verb('PUT')
export const patch = verb('PATCH')
export const del = verb('DELETE')

const undescribedVerb =
  (method: Method) =>
  <const Path extends string>(path: Path, handler: (call: PathCall<Path>) => unknown): Route => ({
    method,
    path,
    options: {},
    handler: handler as Handler,
  })

/** For a control-plane path that the data plane has too, such as `/users/me`: not held to the data plane's schemas. */
export const undescribed = {
  get: undescribedVerb('GET'),
  post: undescribedVerb('POST'),
  put: undescribedVerb('PUT'),
  patch: undescribedVerb('PATCH'),
  del: undescribedVerb('DELETE'),
}

/** A WebSocket address. A one-time ticket, or the session cookie, has been checked when the handler runs. */
export function socket<const Path extends string>(
  path: Path,
  ...rest: [PathSocketHandler<Path>] | [RouteOptions, PathSocketHandler<Path>]
): Route {
  return {
    method: 'SOCKET',
    path,
    options: rest.length === 2 ? rest[0] : {},
    handler: rest[rest.length - 1] as SocketHandler,
  }
}

const family =
  (plane: Plane) =>
  (...routes: Route[]): Family => ({ plane, routes })

export const dataPlane = family('data')
export const controlPlane = family('control')
export const site = family('site')
