import { statSync, unlinkSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as setTimeoutAsync } from 'node:timers/promises'

/** A launch sends little more than a deep link: a longer message comes from another program. */
const MAX_MESSAGE_BYTES = 64 * 1024
/** An instance that neither answers nor ends within this time counts as hanging. */
const PATIENCE_MS = 10_000
const RETRY_MS = 100
const ENDING = 'ending'

export interface InstanceLock {
  release(): void
}

export interface InstanceLockOptions {
  userDataFolder: string
  argv: readonly string[]
  onSecondLaunch: (argv: string[]) => void
  /** While true, a later launch is not taken: it waits until this instance has ended, and then starts itself. */
  isEnding?: () => boolean
  patienceMs?: number
}

/**
 * One instance for each user-data folder. The first listens on a socket there; a later one hands over its
 * arguments and gets no lock.
 */
export async function acquireInstanceLock({
  userDataFolder,
  argv,
  onSecondLaunch,
  isEnding = () => false,
  patienceMs = PATIENCE_MS,
}: InstanceLockOptions): Promise<InstanceLock | undefined> {
  const address = socketAddress(userDataFolder)
  const deadline = Date.now() + patienceMs
  for (;;) {
    const server = await listen(address, onSecondLaunch, isEnding)
    if (server) return { release: () => server.close() }
    const seen = fileMark(address)
    const outcome = await handOver(address, argv, deadline - Date.now())
    if (outcome === 'taken') return undefined
    if (outcome === 'nobody') {
      // A crash left the file. Another launch may have replaced it by now, so look again.
      if (seen && seen === fileMark(address)) unlinkSync(address)
    } else if (Date.now() < deadline) {
      await setTimeoutAsync(RETRY_MS)
    } else {
      throw new Error('Tavro is running already, but does not answer. End it, then start again.')
    }
  }
}

function socketAddress(userDataFolder: string) {
  if (process.platform !== 'win32') return join(userDataFolder, 'instance.sock')
  const name = createHash('sha256').update(userDataFolder.toLowerCase()).digest('hex').slice(0, 32)
  return `\\\\.\\pipe\\tavro-${name}`
}

function fileMark(path: string) {
  const file = statSync(path, { throwIfNoEntry: false, bigint: true })
  return file && `${file.ino}:${file.ctimeNs}`
}

/** Undefined when another instance has the address. */
function listen(
  address: string,
  onSecondLaunch: (argv: string[]) => void,
  isEnding: () => boolean,
): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      let text = ''
      socket.setEncoding('utf8')
      socket.on('error', () => {})
      socket.on('data', (chunk: string) => {
        text += chunk
        if (text.length > MAX_MESSAGE_BYTES) socket.destroy()
      })
      socket.on('end', () => {
        if (isEnding()) return socket.end(ENDING)
        socket.end('ok')
        const argv = parseArguments(text)
        if (argv) onSecondLaunch(argv)
      })
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(address, () => resolve(server))
  })
}

function parseArguments(text: string): string[] | undefined {
  try {
    const parsed: unknown = JSON.parse(text)
    return Array.isArray(parsed) && parsed.every((part) => typeof part === 'string') ? parsed : undefined
  } catch {
    return undefined
  }
}

/** "busy": there is an instance, but it is about to end, or hangs. */
function handOver(
  address: string,
  argv: readonly string[],
  limitMs: number,
): Promise<'taken' | 'nobody' | 'busy'> {
  return new Promise((resolve, reject) => {
    let answer = ''
    const socket = connect(address, () => socket.end(JSON.stringify(argv)))
    const timer = setTimeout(() => {
      resolve('busy')
      socket.destroy()
    }, limitMs)
    socket.setEncoding('utf8')
    socket.on('data', (text: string) => (answer += text))
    socket.once('end', () => resolve(answer === ENDING ? 'busy' : 'taken'))
    socket.once('error', (error: NodeJS.ErrnoException) =>
      ['ECONNREFUSED', 'ENOENT', 'ECONNRESET'].includes(error.code ?? '') ? resolve('nobody') : reject(error),
    )
    socket.once('close', () => clearTimeout(timer))
  })
}
