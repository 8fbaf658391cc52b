/*
 * Drives the connection with a fake socket that opens on demand, to check which keystrokes reach
 * which shell. Input typed before the opening is held and sent in order, and a second `connect`
 * discards what the first had held.
 */
import { Terminal } from '@xterm/xterm'
import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { useTerminalConnection } from './useTerminalConnection'

/**
 * Replaces the global class, so it needs its own `OPEN`, with which the code under test compares
 * `readyState`.
 */
class FakeSocket extends EventTarget {
  static readonly OPEN = 1
  static last: FakeSocket
  readyState = 0
  sent = ''
  constructor() {
    super()
    FakeSocket.last = this
  }
  send(data: Uint8Array) {
    this.sent += Buffer.from(data).toString()
  }
  close() {}
  open() {
    // Must precede the event: the open handler sends the held input at once, and sending is
    // skipped unless the state is `OPEN`.
    this.readyState = FakeSocket.OPEN
    this.dispatchEvent(new Event('open'))
  }
}

it('gives a shell all that was typed while it started, and nothing that a former one missed', async () => {
  vi.stubGlobal('WebSocket', FakeSocket)
  vi.stubGlobal('fetch', async () => new Response('{"ticket": "1"}'))
  const terminal = new Terminal()
  const scope = effectScope()
  const { connect } = scope.run(() => useTerminalConnection({ botId: 'mira', terminal, onExit() {} }))!
  await connect()
  // The first socket is never opened, so this text is still held when the next `connect` empties
  // the buffer.
  terminal.input('rm old')
  await connect()
  terminal.input('cd ti')
  terminal.input('de\r')
  FakeSocket.last.open()
  terminal.input('ls')
  expect(FakeSocket.last.sent).toBe('cd tide\rls')
  scope.stop()
  vi.unstubAllGlobals()
})
