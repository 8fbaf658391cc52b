/*
 * Follows one failed page import through a refused and a successful check, with `fetch` replaced
 * by a list of answers.
 */
import { expect, it, vi } from 'vitest'
import { heldNavigation, whenPageServed } from './patient-guard'

it('tells that the server is away until it serves the page again, and asks at once on request', async () => {
  const answers = [false, true]
  vi.stubGlobal('fetch', async () => ({ ok: answers.shift() }))
  const failure = new Error('Failed to fetch dynamically imported module')
  const served = whenPageServed(failure)
  expect(whenPageServed(failure)).toBe(served)
  expect(heldNavigation.value?.failure).toBe(failure)
  heldNavigation.value!.retry()
  await vi.waitFor(() => expect(answers).toEqual([true]))
  // Retries through whichever navigation is held at that moment, until the second answer has been
  // taken.
  await vi.waitFor(() => {
    heldNavigation.value?.retry()
    expect(answers).toEqual([])
  })
  await served
  expect(heldNavigation.value?.failure).toBe(failure)
  vi.unstubAllGlobals()
})
