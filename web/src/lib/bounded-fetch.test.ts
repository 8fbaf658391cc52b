/*
 * Runs the size-limited downloads against a mocked fetch and checks where the limit falls, that an
 * abandoned body is canceled, which requests carry cookies and what a failed answer throws. The
 * mock is installed through `setupApiClient`, so it serves both plain addresses and calls of the
 * SDK client. Cases about the data plane set `baseUrl` first, since that decides which addresses
 * belong to it.
 */
import { client } from '@tavro/sdk'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { setupApiClient } from './api-client'
import { fetchBoundedBlob, fetchBoundedText, resolveApiSubpath } from './bounded-fetch'

const fetchAnswer = vi.fn<(input: RequestInfo | URL, init?: RequestInit) => Promise<Response>>()

/** An answer in pieces, whose stream remembers that it was broken off. */
function answerOf(pieces: Uint8Array[], headers: Record<string, string> = {}) {
  const cancel = vi.fn()
  const rest = [...pieces]
  // With a `highWaterMark` of 0 nothing is pulled before somebody reads, so the pieces left over
  // are exactly those never asked for.
  const body = new ReadableStream<Uint8Array>(
    {
      pull(controller) {
        const piece = rest.shift()
        if (piece) controller.enqueue(piece)
        else controller.close()
      },
      cancel,
    },
    { highWaterMark: 0 },
  )
  fetchAnswer.mockResolvedValue(new Response(body, { headers }))
  // `unread` is the live array, not a copy: it shrinks as the stream is read.
  return { cancel, unread: rest }
}
const bytes = (count: number) => new Uint8Array(count)
const target = { src: 'https://files.example/a' }

beforeEach(() => {
  fetchAnswer.mockReset()
  setupApiClient({ fetch: fetchAnswer })
})

describe('a download', () => {
  it('of exactly the limit is read, and one byte more is refused', async () => {
    // 6 + 4 is 10, which equals the limit and passes.
    answerOf([bytes(6), bytes(4)], { 'content-type': 'image/png' })
    const read = await fetchBoundedBlob({ target, maxBytes: 10 })
    expect(read).toMatchObject({ ok: true, blob: { size: 10, type: 'image/png' } })

    // This length isn't a number, so it counts as unknown and the bytes decide: 6, then 11, which
    // is over 10. The third piece stays unread.
    const { cancel, unread } = answerOf([bytes(6), bytes(5), bytes(1)], { 'content-length': 'about 5' })
    expect(await fetchBoundedBlob({ target, maxBytes: 10 })).toEqual({
      ok: false,
      reason: 'too-large',
      maxBytes: 10,
    })
    expect(cancel).toHaveBeenCalled()
    expect(unread).toHaveLength(1)
  })

  it('that says it is too large is not read at all', async () => {
    // The declared 11 is enough to refuse, before the first read.
    const { cancel, unread } = answerOf([bytes(11)], { 'content-length': '11' })
    expect(await fetchBoundedText({ target, maxBytes: 10 })).toMatchObject({ ok: false })
    expect(cancel).toHaveBeenCalled()
    expect(unread).toHaveLength(1)
  })

  it('keeps a character whole that comes in two pieces', async () => {
    // The euro sign takes three bytes, and the cut comes after its first.
    const text = new TextEncoder().encode('5 € ja')
    answerOf([text.slice(0, 3), text.slice(3)])
    expect(await fetchBoundedText({ target, maxBytes: 100 })).toEqual({ ok: true, text: '5 € ja' })
  })

  it('fails with the reason for which it was given up', async () => {
    const given = new AbortController()
    const { cancel } = answerOf([bytes(1), bytes(1)])
    const read = fetchBoundedText({ target, maxBytes: 10, signal: given.signal })
    // By now the call waits for its response, so the abort is noticed only once that has arrived,
    // and its body must still be canceled.
    given.abort(new Error('closed'))
    await expect(read).rejects.toThrow('closed')
    expect(cancel).toHaveBeenCalled()
  })
})

it('sends cookies to the data plane only', async () => {
  // These responses have no body, which reads as empty text.
  fetchAnswer.mockImplementation(async () => new Response())
  await fetchBoundedText({ target, maxBytes: 1 })
  expect(fetchAnswer.mock.lastCall![1]).toMatchObject({ credentials: 'omit' })
  await fetchBoundedText({ target: { src: 'data:,a' }, maxBytes: 1 })
  expect(fetchAnswer.mock.lastCall![1]).not.toHaveProperty('credentials')

  client.setConfig({ baseUrl: `${location.origin}/api/tavro` })
  await fetchBoundedText({ target: { src: '/api/tavro/bots/b1/file?path=a%20b' }, maxBytes: 1 })
  // The SDK client passes a whole `Request`. Its `%20` must not be encoded a second time.
  const request = fetchAnswer.mock.lastCall![0] as Request
  expect(request.url).toBe(`${location.origin}/api/tavro/bots/b1/file?path=a%20b`)
  expect(request.credentials).toBe('include')
})

it.each([
  ['/api/tavro/bots/b1?path=x#part', '/bots/b1?path=x'],
  [`${location.origin}/api/tavro`, '/'],
  ['/api/tavroX/bots', undefined],
  ['/api/tavro/../v1/users', undefined],
  ['https://elsewhere.example/api/tavro/bots', undefined],
  ['//elsewhere.example/api/tavro/bots', undefined],
  ['BLOB:x', undefined],
  ['http://', undefined],
])('finds the data-plane path of %s', (src, path) => {
  expect(resolveApiSubpath(src)).toBe(path)
})

it.each([
  [target, '{"code":"file.missing"}', 404, { code: 'file.missing', status: 404 }],
  [target, 'down', 500, { detail: 'down', status: 500 }],
  [{ url: '/bots/b1/file' }, '{"code":"file.missing"}', 404, { code: 'file.missing', status: 404 }],
])('fails with what the server said: %o %s', async (place, body, status, failure) => {
  client.setConfig({ baseUrl: `${location.origin}/api/tavro` })
  // The limit of one byte doesn't matter here, since a failed status throws before the bounded
  // read begins.
  fetchAnswer.mockResolvedValue(new Response(body, { status }))
  await expect(fetchBoundedText({ target: place, maxBytes: 1 })).rejects.toMatchObject(failure)
})
