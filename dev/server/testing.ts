/*
 * Starts a server for tests and hands out callers that are already signed in. Commands go over
 * HTTP to the control address, while sessions and WebSocket tickets are written straight into the
 * server's state, so no password or second factor is needed. A caller keeps the session and team
 * it was made with.
 */
import WebSocket from 'ws'
import { type RunningServer, type ServerOptions, startServer } from './index'
import { findUser, issueTicket, openSession } from './world/accounts'
import { teams } from './world/teams'

/**
 * A quiet server on a free port, with short ways to call it. Close it when the tests are over, and begin the test file
 */
export async function startTestServer(options: ServerOptions = {}) {
  // The options come last and win over these defaults; with control switched off, the control
  // method below could not be relied on.
  const server = await startServer({ quiet: true, control: true, password: 'northwind', ...options })
  return {
    ...server,
    /** A command of the control address. */
    control: async (command: { do: string; [argument: string]: unknown }) => {
      const response = await fetch(`${server.url}/__control`, {
        method: 'POST',
        body: JSON.stringify(command),
      })
      const answer = (await response.json()) as Record<string, unknown>
      // Throws on a refused command, so that a mistyped one fails the test at once.
      if (!response.ok) throw new Error(`${command.do}: ${JSON.stringify(answer)}`)
      return answer
    },
    /** Calls as this user, in their first team. */
    as: (username: string) => callsOf(server, username),
  }
}

export interface Answer<Body> {
  status: number
  headers: Headers
  body: Body
}

function callsOf({ url, state }: RunningServer, username: string) {
  const user = findUser(state, username)
  if (!user) throw new Error(`no user "${username}"`)
  // Takes the first team in the map that has the user as a member. A user without a team still
  // gets a caller, with an empty team id.
  const teamId = [...teams(state).values()].find(({ members }) => members.has(user.id))?.id ?? ''
  const headers = { Cookie: `tavro_session=${openSession(state, user.id)}`, 'X-Team-ID': teamId }

  return {
    user,
    teamId,
    // Does not throw on a refusal: tests read the status themselves. Body is a cast, not a check.
    async call<Body = Record<string, unknown>>(
      method: string,
      path: string,
      body?: unknown,
    ): Promise<Answer<Body>> {
      const type = { 'Content-Type': 'application/json' }
      const init =
        body === undefined ? { headers } : { headers: { ...headers, ...type }, body: JSON.stringify(body) }
      const response = await fetch(url + path, { method, ...init })
      const text = await response.text()
      const json = response.headers.get('content-type')?.includes('json')
      return {
        status: response.status,
        headers: response.headers,
        body: (json ? JSON.parse(text) : text) as Body,
      }
    },
    /** Reads an event stream; breaking off the loop closes it. */
    async *events<Event = { type: string; [field: string]: unknown }>(path: string, init: RequestInit = {}) {
      // Aborted in the finally below, which also runs when the reader breaks off or an event
      // cannot be parsed.
      const stop = new AbortController()
      const response = await fetch(url + path, {
        ...init,
        headers: { ...headers, ...init.headers },
        signal: stop.signal,
      })
      if (!response.ok || !response.body) throw new Error(`${path}: ${response.status}`)
      let text = ''
      try {
        for await (const chunk of response.body.pipeThrough(new TextDecoderStream())) {
          // A chunk may end in the middle of an event, so the piece after the last blank line
          // waits for the next chunk. If one chunk holds an event and a half, the first is yielded
          // now and the half is kept in text.
          const blocks = (text + chunk).split('\n\n')
          text = blocks.pop() ?? ''
          for (const block of blocks)
            if (block.startsWith('data: ')) yield JSON.parse(block.slice(6)) as Event
        }
      } finally {
        stop.abort()
      }
    },
    /** Opens a WebSocket with a fresh ticket. */
    socket(path: string, query: Record<string, string> = {}) {
      const ticket = issueTicket(state, user.id, teamId)
      // The team and ticket come after the query and win over fields of the same name. A ticket
      // opens one socket and lasts a minute, so each call issues its own.
      const search = new URLSearchParams({ ...query, team_id: teamId, ticket })
      return new WebSocket(`${url.replace('http', 'ws')}${path}?${search}`)
    },
  }
}
