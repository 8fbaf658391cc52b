import type { IncomingMessage } from 'node:http'
import type { Command } from './control'
import type { Faults } from './faults'
import type { Router } from './router'
import type { State } from './state'

/** A call as `calls` of the control address shows it. */
export interface LoggedCall {
  method: string
  path: string
  query: string
  headers: IncomingMessage['headers']
  body: string
  /** 0 until it is answered. */
  status: number
}

/** An open event stream or WebSocket. */
export interface Connection {
  path: string
  userId: string
  send: (event: object) => void
  cut: () => void
}

/** Shared by all requests to one running server. */
export interface Desk {
  state: State
  router: Router
  faults: Faults
  commands: Map<string, Command>
  /** Whether the control address answers. */
  isControllable: boolean
  /** Folder of the built page. */
  page: string
  calls: LoggedCall[]
  connections: Set<Connection>
}
