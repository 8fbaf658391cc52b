/** A real shell behind a terminal's WebSocket. */
import { existsSync } from 'node:fs'
import { type IPty, spawn } from '@lydell/node-pty'
import type { WebSocket } from 'ws'
import { asRecord } from '../../../src/shared/records'

/** Output beyond this rate would pile up in the page, and Ctrl+C would show seconds late. */
const BYTES_PER_TICK = 16 * 1024
const TICK_MS = 16
const KILL_AFTER_MS = 2000
const CLOSE_NORMAL = 1000
const BASH = '/bin/bash'

export interface ShellOptions {
  folder: string
  /** Shown in the prompt and in the title. */
  name: string
  cols: unknown
  rows: unknown
}

function cellCount(value: unknown, fallback: number) {
  const count = Number(value)
  return Number.isInteger(count) && count > 0 && count <= 1000 ? count : fallback
}

function startShell({ folder, name, cols, rows }: ShellOptions): IPty {
  const size = { cols: cellCount(cols, 80), rows: cellCount(rows, 24) }
  const options = { name: 'xterm-256color', cwd: folder, encoding: null, ...size }
  // The server's own environment, with its password, stays out of the shell.
  const { PATH, SystemRoot, ComSpec = 'cmd.exe' } = process.env
  if (process.platform === 'win32') return spawn(ComSpec, [], { ...options, env: { PATH, SystemRoot } })
  const env = { PATH, HOME: folder, LANG: 'C.UTF-8', HISTFILE: '/dev/null', BOT: name }
  if (!existsSync(BASH)) return spawn('/bin/sh', [], { ...options, env })
  const PS1 = String.raw`\[\e]0;$BOT: \w\a\e[1m\]$BOT \w\[\e[0m\] $ `
  return spawn(BASH, ['--noprofile', '--norc'], { ...options, env: { ...env, PS1 } })
}

function resize(shell: IPty, frame: string) {
  try {
    const { type, cols, rows } = asRecord(JSON.parse(frame))
    if (type === 'resize') shell.resize(cellCount(cols, shell.cols), cellCount(rows, shell.rows))
  } catch {
    // The message is no JSON, or the shell has just ended: there is nothing to resize.
  }
}

export function attachShell(socket: WebSocket, options: ShellOptions) {
  const shell = startShell(options)
  let hasExited = false
  let sentBytes = 0
  let timer: NodeJS.Timeout | undefined

  shell.onData((output) => {
    socket.send(Buffer.from(output))
    sentBytes += output.length
    if (sentBytes < BYTES_PER_TICK) return
    sentBytes = 0
    shell.pause()
    setTimeout(() => shell.resume(), TICK_MS)
  })
  shell.onExit(() => {
    hasExited = true
    clearTimeout(timer)
    socket.close(CLOSE_NORMAL)
  })
  socket.on('message', (data: Buffer, isBinary) => {
    if (hasExited) return
    if (isBinary) shell.write(data.toString())
    else resize(shell, data.toString())
  })
  socket.on('close', () => {
    if (hasExited) return
    // Sends the signal HUP, which the shell passes on to its jobs.
    shell.kill()
    if (process.platform !== 'win32') timer = setTimeout(() => shell.kill('SIGKILL'), KILL_AFTER_MS).unref()
  })
}
