import type { IncomingMessage, ServerResponse } from 'node:http'
import { expireSessions, findUser } from '../world/accounts'
import { removeWorkspaces } from '../world/workspace'
import type { Desk } from './desk'
import { type Fault, matches } from './faults'
import type { State } from './state'

/**
 * One address for tests: `POST /__control` with `{"do": COMMAND, ...}`, answered with JSON.
 *
 * | do        | with                                             | effect                                             |
 * |-----------|--------------------------------------------------|----------------------------------------------------|
 * | fail      | call, times?, status?, body?, headers?, delay?,  | Changes the next calls of `METHOD /api/...` (a `*` |
 * |           | drop? ("before", "after")                        | stands for anything): waits, answers that instead, |
 * |           |                                                  | cuts the connection before or after the work is    |
 * |           |                                                  | done. For WebSockets the method is SOCKET.         |
 * | release   |                                                  | Ends every wait whose `delay` is "release".        |
 * | heal      |                                                  | Forgets every `fail`.                              |
 * | push      | path, event, user?                               | Sends an event on the open streams, or a frame on  |
 * |           |                                                  | the open WebSockets, of `/api/...`.                |
 * | drop      | path?                                            | Cuts open streams and WebSockets.                  |
 * | expire    | user?                                            | Ends the session of one user, or all.              |
 * | restart   |                                                  | Like a restarted server: connections go, replies   |
 * |           |                                                  | and other work are lost, state stays.              |
 * | reseed    |                                                  | Back to the first state, signed out.               |
 * | calls     | call?                                            | The latest requests, newest last.                  |
 *
 * Families add commands of their own by exporting `commands`: `team`, `account`, `file`, `attention`, ...
 */
export type Command = (args: never, state: State) => unknown

type Args = Record<string, unknown>

const BUILT_IN: Record<string, (desk: Desk, args: Args) => unknown> = {
  fail: (desk, args) => {
    const fault = { times: 1, ...args } as unknown as Fault
    if (typeof fault.call !== 'string') throw new Error('"call" is missing: METHOD /api/...')
    // Neither a wait nor a cut was asked for: a plain failure.
    if (!fault.delay && !fault.drop) fault.status ??= 500
    desk.faults.arm(fault)
  },
  release: (desk) => desk.faults.release(),
  heal: (desk) => desk.faults.clear(),
  push: (desk, { path, event, user }) => {
    const userId = typeof user === 'string' ? findUser(desk.state, user)?.id : undefined
    const found = [...desk.connections].filter(
      (connection) => connection.path === path && (!userId || connection.userId === userId),
    )
    for (const connection of found) connection.send(event as object)
    return { connections: found.length }
  },
  drop: (desk, { path }) => cutConnections(desk, path as string | undefined),
  expire: (desk, { user }) =>
    expireSessions(desk.state, user ? findUser(desk.state, String(user))?.id : undefined),
  restart: (desk) => {
    desk.faults.clear()
    const cut = cutConnections(desk)
    desk.state.restart()
    return cut
  },
  reseed: (desk) => {
    desk.faults.clear()
    desk.calls.length = 0
    const cut = cutConnections(desk)
    removeWorkspaces(desk.state)
    desk.state.reseed()
    return cut
  },
  calls: (desk, { call }) => ({
    calls: desk.calls.filter(({ method, path }) => !call || matches(String(call), `${method} ${path}`)),
  }),
}

function cutConnections({ connections }: Desk, path?: string) {
  const found = [...connections].filter((connection) => !path || connection.path === path)
  for (const connection of found) connection.cut()
  return { connections: found.length }
}

export async function control(desk: Desk, request: IncomingMessage, response: ServerResponse) {
  const answer = (status: number, value: unknown) =>
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value ?? {}))
  try {
    const chunks: Buffer[] = []
    for await (const chunk of request as AsyncIterable<Buffer>) chunks.push(chunk)
    const { do: name, ...args } = JSON.parse(Buffer.concat(chunks).toString('utf8')) as Args
    const builtIn = BUILT_IN[String(name)]
    const command = desk.commands.get(String(name))
    if (builtIn) answer(200, builtIn(desk, args))
    else if (command) answer(200, await command(args as never, desk.state))
    else
      answer(404, {
        error: `no command "${String(name)}"`,
        known: [...Object.keys(BUILT_IN), ...desk.commands.keys()],
      })
  } catch (error) {
    answer(400, { error: (error as Error).message })
  }
}
