/** Allows one `npm start` for each checkout: a second one would rebuild the files under the first one's window. */
import { createHash } from 'node:crypto'
import { chmodSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { root } from './prepare.mjs'

const isWindows = process.platform === 'win32'
const name = `tavro-start-${createHash('sha256')
  .update(homedir() + root)
  .digest('hex')
  .slice(0, 16)}`
const address = isWindows ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`)

/**
 * Resolves with the answer of the `npm start` that is running already. If there is none, this process takes its place,
 * resolves with nothing, and calls `answer` for the text whenever another start asks.
 */
export async function askRunningStart(answer) {
  if (await listen(answer)) return undefined
  const sentence = await ask()
  if (sentence !== undefined) return sentence
  // A start that was killed has left its socket behind.
  if (!isWindows) rmSync(address, { force: true })
  return await askRunningStart(answer)
}

function listen(answer) {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {}) // The other start didn't wait for the answer.
      socket.end(answer())
    })
    server.once('error', (error) => (error.code === 'EADDRINUSE' ? resolve(false) : reject(error)))
    server.listen(address, () => {
      if (!isWindows) chmodSync(address, 0o600)
      process.on('exit', () => server.close())
      server.unref()
      resolve(true)
    })
  })
}

async function ask() {
  try {
    return await text(connect(address))
  } catch (error) {
    if (['ECONNREFUSED', 'ECONNRESET', 'ENOENT'].includes(error.code)) return undefined
    throw error
  }
}
