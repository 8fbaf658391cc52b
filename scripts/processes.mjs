/** Starts the long-lived processes of `npm start` and `npm run dev`. They and this process end together. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { fail, root } from './prepare.mjs'

const END_TIMEOUT_MS = 10_000

const running = new Set()
let isEnding = false

/**
 * Our Node programs end when their channel to this process closes. Unlike a signal, that lets them save on Windows
 * too, and also happens when this process is killed.
 */
export function startProcess(program, args, { env, stdout = 'inherit' } = {}) {
  const channel = program === process.execPath ? ['ipc'] : []
  const child = spawn(program, args, {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', stdout, 'inherit', ...channel],
  })
  running.add(child)
  child.once('exit', () => running.delete(child))
  child.once('error', (error) => {
    running.delete(child)
    console.error(`${program} could not be started: ${error.message}`)
    void endAll(1)
  })
  return child
}

export async function endAll(code) {
  if (isEnding) return
  isEnding = true
  const children = [...running]
  const ended = children.map((child) => once(child, 'exit'))
  for (const child of children) {
    if (child.connected) child.disconnect()
    else child.kill()
  }
  setTimeout(() => children.forEach((child) => child.kill('SIGKILL')), END_TIMEOUT_MS)
  await Promise.allSettled(ended)
  process.exit(code)
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => endAll(0))

/** Ends this process if the port is taken. Call it before the build, which would be in vain. */
export async function requireFreePort(port) {
  if (!/^\d+$/.test(port) || port < 1 || port > 65_535)
    fail(`TAVRO_DEV_PORT has to be a port number, not "${port}".`)
  const refusal = await refusalAt(port, '127.0.0.1')
  const isTaken = refusal === 'EADDRINUSE' || (await refusalAt(port, '::1')) === 'EADDRINUSE'
  if (!isTaken && !refusal) return
  const reason = isTaken ? 'is taken' : `can't be used (${refusal})`
  fail(`Port ${port} ${reason}: name another one in TAVRO_DEV_PORT.`)
}

/** The system's error code if it lets no server listen there. */
async function refusalAt(port, address) {
  const probe = createServer().listen(Number(port), address)
  try {
    await once(probe, 'listening')
  } catch (error) {
    return error.code
  }
  await once(probe.close(), 'close')
  return undefined
}

/** Resolves once the stand-in server listens. */
export async function startStandIn(port) {
  const server = startProcess(process.execPath, ['--import', 'tsx', 'dev/server/main.ts', '--port', port], {
    stdout: 'pipe',
  })
  server.once('exit', (code) => endAll(code ?? 1))
  server.stdout.pipe(process.stdout)
  await once(server.stdout, 'data')
}
