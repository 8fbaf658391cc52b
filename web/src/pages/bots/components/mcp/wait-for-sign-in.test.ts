import type { McpOAuthStatus } from '@tavro/sdk'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { waitForSignIn } from './wait-for-sign-in'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function wait(popup?: { closed: boolean }) {
  const server = { status: { has_token: true, expired: true } as McpOAuthStatus }
  const editor = new AbortController()
  const ended = vi.fn()
  void waitForSignIn({
    popup: popup as Window,
    readStatus: async () => server.status,
    signal: editor.signal,
  }).then(ended)
  return { server, editor, ended }
}

function post(source: unknown, origin: string, data: object) {
  const message = { source, origin, data: { type: 'mcp-oauth-callback', ...data } }
  window.dispatchEvent(Object.assign(new Event('message'), message))
}

it('does not take the expired token for the new one', async () => {
  const { server, ended } = wait()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(ended).not.toHaveBeenCalled()
  server.status = { has_token: true }
  await vi.advanceTimersByTimeAsync(2000)
  expect(ended).toHaveBeenCalledWith({ kind: 'authorized' })
  expect(vi.getTimerCount()).toBe(0)
})

it('believes only its own popup, on its own origin', async () => {
  const popup = { closed: false }
  const { ended } = wait(popup)
  post({}, location.origin, { status: 'success' })
  post(popup, 'https://elsewhere.test', { status: 'success' })
  post(popup, location.origin, { status: 'error', error: 'denied', requestId: 'r1' })
  await vi.advanceTimersByTimeAsync(0)
  expect(ended).toHaveBeenCalledWith({ kind: 'failed', text: 'denied', cause: { requestId: 'r1' } })
})

it.each([
  ['the popup is closed', { closed: true }, 2000],
  ['two minutes are over', undefined, 122_000],
])('fails when %s', async (_why, popup, ms) => {
  const { ended } = wait(popup)
  await vi.advanceTimersByTimeAsync(ms - 1)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toHaveBeenCalledWith({ kind: 'failed' })
})

it('stops with its editor', async () => {
  const { editor, ended } = wait()
  editor.abort()
  await vi.advanceTimersByTimeAsync(0)
  expect(ended).toHaveBeenCalledWith({ kind: 'abandoned' })
  expect(vi.getTimerCount()).toBe(0)
})
