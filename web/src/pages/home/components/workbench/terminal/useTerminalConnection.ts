/** The WebSocket between a terminal and a shell in the bot's workspace. Only `connect` opens one, without retries. */
import type { Terminal } from '@xterm/xterm'
import { onScopeDispose, readonly, ref } from 'vue'
import { sdkWebSocketUrl, withWsTicket } from '@/lib/api-client'

const CLOSE_NORMAL = 1000
export const CLOSED_LINE = '\r\n\x1b[31m[Connection closed]\x1b[0m\r\n'
const LEAVE_ALTERNATE_SCREEN = '\x1b[?1049l'
/** Mouse and focus reports, application cursor keys and bracketed paste off; the cursor on. */
const PLAIN_MODES = '\x1b[?1;1000;1002;1003;1004;1006;2004l\x1b[?25h'

export interface TerminalConnectionOptions {
  botId: string
  terminal: Terminal
  /** The shell has ended by itself. */
  onExit: () => void
}

export function useTerminalConnection({ botId, terminal, onExit }: TerminalConnectionOptions) {
  const status = ref<'idle' | 'connecting' | 'connected' | 'disconnected'>('idle')
  const encoder = new TextEncoder()
  let attempt = new AbortController()
  let socket: WebSocket | undefined
  /** What is typed while the shell starts. A command without its beginning could do something else. */
  let early = ''

  function send(data: string | Uint8Array<ArrayBuffer>) {
    if (socket?.readyState === WebSocket.OPEN) socket.send(data)
  }
  const sendSize = () => send(JSON.stringify({ type: 'resize', cols: terminal.cols, rows: terminal.rows }))
  function type(input: string) {
    if (status.value === 'connecting') early += input
    else send(encoder.encode(input))
  }
  const subscriptions = [terminal.onData(type), terminal.onResize(sendSize)]

  /** The listeners go first, so that this close is not taken for the shell's. */
  function closeSocket() {
    attempt.abort()
    socket?.close()
    socket = undefined
  }

  function onMessage({ data }: MessageEvent<string | ArrayBuffer>) {
    terminal.write(typeof data === 'string' ? data : new Uint8Array(data))
  }

  function onClose({ code }: CloseEvent) {
    if (code === CLOSE_NORMAL) return onExit()
    status.value = 'disconnected'
    terminal.write(CLOSED_LINE)
  }

  function openTerminalSocket(address: string, size: { cols: number; rows: number }, signal: AbortSignal) {
    socket = new WebSocket(address)
    socket.binaryType = 'arraybuffer'
    const handleOpen = () => {
      status.value = 'connected'
      if (terminal.cols !== size.cols || terminal.rows !== size.rows) sendSize()
      if (early) type(early)
    }
    socket.addEventListener('open', handleOpen, { signal })
    socket.addEventListener('message', onMessage, { signal })
    socket.addEventListener('close', onClose, { signal })
    socket.addEventListener('error', () => (status.value = 'disconnected'), { signal })
  }

  /** Resets the modes of a program that was cut off, or the next shell would get mouse reports as keys. */
  function leaveProgramModes() {
    if (terminal.buffer.active.type === 'alternate') terminal.write(LEAVE_ALTERNATE_SCREEN)
    terminal.write(PLAIN_MODES)
  }

  async function connect() {
    closeSocket()
    attempt = new AbortController()
    const { signal } = attempt
    if (status.value !== 'idle') leaveProgramModes()
    status.value = 'connecting'
    early = ''
    const size = { cols: terminal.cols, rows: terminal.rows }
    try {
      const url = '/bots/{bot_id}/container/terminal/ws'
      const address = await withWsTicket(
        sdkWebSocketUrl({ url, path: { bot_id: botId }, query: size }),
        signal,
      )
      if (!signal.aborted) openTerminalSocket(address, size, signal)
    } catch (error) {
      if (signal.aborted) return
      console.warn('[terminal] failed to connect', error)
      status.value = 'disconnected'
    }
  }

  onScopeDispose(() => {
    closeSocket()
    for (const subscription of subscriptions) subscription.dispose()
  })

  return { status: readonly(status), connect }
}
