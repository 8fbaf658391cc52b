/*
 * Runs the one-tap loader with a fake identity object and a script element that fetches nothing;
 * the tests fire its load and error events themselves. The module is imported anew for each test
 * because it keeps the script's promise between calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type * as OneTap from './google-one-tap'

const identity = { initialize: vi.fn(), prompt: vi.fn(), cancel: vi.fn() }
const onCredential = vi.fn()
const options = { clientId: 'client', nonce: 'nonce', onCredential }
const scripts = () => [...document.head.querySelectorAll('script')]

let oneTap: typeof OneTap
beforeEach(async () => {
  vi.resetModules()
  // The document must not fetch the script.
  vi.spyOn(document.head, 'append').mockImplementation((node) => {
    document.head.insertBefore(Object.assign(node as Node, { src: '' }), null)
  })
  oneTap = await import('./google-one-tap')
})
afterEach(() => {
  for (const script of scripts()) script.remove()
  Reflect.deleteProperty(window, 'google')
  vi.clearAllMocks()
})

function finishLoading() {
  // The object must be there before the event, since the load handler reads it at once.
  Object.assign(window, { google: { accounts: { id: identity } } })
  scripts().at(-1)!.dispatchEvent(new Event('load'))
}

it('loads the script once for all prompts, and shows none that was cancelled meanwhile', async () => {
  const cancelFirst = oneTap.showGoogleOneTap(options)
  oneTap.showGoogleOneTap(options)
  expect(scripts()).toHaveLength(1)
  cancelFirst()
  finishLoading()
  await vi.waitFor(() => expect(identity.prompt).toHaveBeenCalled())
  // The cancelled call's handler ran first, so a count of one means it showed nothing.
  expect(identity.prompt).toHaveBeenCalledTimes(1)

  const { callback } = identity.initialize.mock.calls[0]![0]
  callback({})
  callback({ credential: 'proof' })
  expect(onCredential.mock.calls).toEqual([['proof']])
})

it('tries again after a failed load', async () => {
  const failed = oneTap.loadGis()
  scripts()[0]!.dispatchEvent(new Event('error'))
  await expect(failed).rejects.toThrow('Failed to load Google Identity Services')
  const second = oneTap.loadGis()
  // The failed element stays in the document, so a second one proves the retry.
  expect(scripts()).toHaveLength(2)
  finishLoading()
  await expect(second).resolves.toBe(identity)
})
