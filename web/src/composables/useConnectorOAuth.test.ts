/*
 * Checks which addresses the authorization window may be sent to, and how the wait for a consent
 * ends. The waits run against a fake server and a clock that the case moves on, and each compares
 * the outcome with the number of requests sent.
 */
import { expect, it, vi } from 'vitest'
import { operationsWorld } from '@/store/operations.fixtures'
import { openConnectorOAuthURL, waitForConnectorOAuth } from './useConnectorOAuth'

const CONNECTION = 'GET /bots/mira/connectors/one'
const fakeWindow = (closed = false) =>
  ({ closed, close: vi.fn(), location: { href: '' } }) as unknown as Window

it.each(['javascript:alert(1)', 'file:///etc/passwd', 'data:text/html,x', '/relative', ''])(
  'does not open "%s"',
  async (url) => {
    const popup = fakeWindow()
    await expect(openConnectorOAuthURL(url, popup)).rejects.toThrow('oauth_failed')
    expect(popup.location.href).toBe('')
    expect(popup.close).toHaveBeenCalled()
  },
)

// A consent left open is polled at 0, 2, 4 and so on up to 122 seconds, since 120 is not yet over
// the limit: 62 requests. Unreadable answers count the same, as one failure doesn't end the wait.
it.each([
  ['granted', { status: 'active' }, {}, 'connected', 1],
  ['denied', { status: 'authorization_failed' }, {}, 'oauth_failed', 1],
  ['left open', { status: 'pending' }, {}, 'oauth_failed', 62],
  ['unreadable', 503, {}, 'oauth_failed', 62],
  ['closed', { status: 'pending' }, { closed: true }, 'oauth_failed', 1],
  ['cancelled', { status: 'active' }, { signal: AbortSignal.abort() }, 'oauth_cancelled', 0],
])(
  'ends the wait for a consent that is %s',
  async (_, answer, given: { closed?: boolean; signal?: AbortSignal }, outcome, polls) => {
    const { answers, requests, pass } = await operationsWorld()
    answers[CONNECTION] = answer
    const popup = fakeWindow(given.closed)
    const ended = waitForConnectorOAuth('mira', 'one', popup, given.signal).then(
      () => 'connected',
      (error: Error) => error.message,
    )
    await pass(200_000)
    expect([await ended, requests.length]).toEqual([outcome, polls])
    expect(popup.close).toHaveBeenCalledOnce()
  },
)
