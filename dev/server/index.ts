import { once } from 'node:events'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Command } from './core/control'
import { randomPassword } from './core/data-folder'
import type { Desk } from './core/desk'
import { answer } from './core/dispatch'
import { Faults } from './core/faults'
import { answerUnbuiltOperations } from './core/operations'
import type { Family } from './core/route'
import { loadFamilies, Router } from './core/router'
import { createSockets } from './core/sockets'
import { State } from './core/state'
import { startScheduleClock } from './schedules/clock'

export interface ServerOptions {
  /** A free port unless given. */
  port?: number
  /** Folder for the bots' workspaces; a new temporary one unless given. */
  files?: string
  /** The built page. */
  page?: string
  /** Password of every user; made at random unless given. */
  password?: string
  /** File that keeps the state from one start to the next. */
  snapshot?: string
  /** Opens `/__control`, which lets any local program do anything: for tests only. */
  control?: boolean
  /**
   * Holds the port on `::1` too. Browsers look for `localhost` there first, and would hand the password and the cookie
   * to any other program that listens there.
   */
  ipv6?: boolean
  quiet?: boolean
  /** Runs schedules when they are due. Tests leave it off, so that none depends on the time of day. */
  clock?: boolean
  /** Routes beside those of the folder, for tests of the server itself. */
  families?: Family[]
}

const NO_IPV6 = ['EADDRNOTAVAIL', 'EAFNOSUPPORT']

export type RunningServer = Awaited<ReturnType<typeof startServer>>

/** Starts the stand-in for both server APIs on the loopback address. */
export async function startServer(options: ServerOptions = {}) {
  const files = options.files ?? mkdtempSync(join(tmpdir(), 'tavro-server-'))
  mkdirSync(files, { recursive: true })
  const state = new State({
    files,
    password: options.password ?? randomPassword(),
    snapshot: options.snapshot,
    playsOutsiders: !options.control,
    log: options.quiet ? () => {} : (line) => console.log(line),
  })

  const router = new Router()
  const commands = new Map<string, Command>()
  await loadFamilies(router, commands, join(import.meta.dirname, 'routes'))
  for (const family of options.families ?? []) router.add('options.families', family)
  answerUnbuiltOperations(router)

  const page = resolve(options.page ?? join(import.meta.dirname, '../../dist/page'))
  const desk: Desk = {
    state,
    router,
    commands,
    isControllable: options.control ?? false,
    page,
    faults: new Faults(),
    calls: [],
    connections: new Set(),
  }
  const sockets = createSockets(desk)
  const listeners: Server[] = []

  async function listen(port: number, address: string) {
    const server = createServer((request, response) => void answer(desk, request, response))
    server.on('upgrade', (request, connection, head) => void sockets.upgrade(request, connection, head))
    await once(server.listen(port, address), 'listening')
    listeners.push(server)
    return (server.address() as AddressInfo).port
  }

  async function stopListening() {
    const closing = listeners.splice(0).map((server) => {
      server.closeAllConnections()
      return once(server.close(), 'close')
    })
    await Promise.all(closing)
  }

  const port = await listen(options.port ?? 0, '127.0.0.1')
  if (options.ipv6) {
    await listen(port, '::1').catch(async (error: NodeJS.ErrnoException) => {
      if (NO_IPV6.includes(error.code ?? '')) return
      await stopListening()
      throw error
    })
  }
  const stopClock = options.clock ? startScheduleClock(state) : undefined

  return {
    /** Uses the name `localhost`, since the hosts of browser sessions lie below it. */
    url: `http://localhost:${port}`,
    port,
    state,
    async close() {
      stopClock?.()
      state.close()
      for (const socket of sockets.server.clients) socket.terminate()
      await stopListening()
    },
  }
}
