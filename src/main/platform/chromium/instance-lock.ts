import { statSync, unlinkSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'

/** A launch names at most a deep link; anything longer is none of ours. */
const MAX_MESSAGE_BYTES = 64 * 1024

export interface InstanceLock {
  release(): void
}

/**
 * One instance for each user-data folder. The first listens on a socket there; a later one hands over its
 * arguments and gets no lock.
 */
export async function acquireInstanceLock(
  userDataFolder: string,
  argv: readonly string[],
  onSecondLaunch: (argv: string[]) => void,
): Promise<InstanceLock | undefined> {
  const address = socketAddress(userDataFolder)
  for (;;) {
    const server = await listen(address, onSecondLaunch)
    if (server) return { release: () => server.close() }
    const seen = fileMark(address)
    if (await handOver(address, argv)) return undefined
    // No instance answers: a crash left the file. Another launch may have replaced it by now, so look again.
    if (seen && seen === fileMark(address)) unlinkSync(address)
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
function listen(address: string, onSecondLaunch: (argv: string[]) => void): Promise<Server | undefined> {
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

/** Whether a running instance took the arguments. */
function handOver(address: string, argv: readonly string[]): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)))
    socket.resume()
    socket.once('end', () => resolve(true))
    socket.once('error', (error: NodeJS.ErrnoException) =>
      ['ECONNREFUSED', 'ENOENT', 'ECONNRESET'].includes(error.code ?? '') ? resolve(false) : reject(error),
    )
  })
}
