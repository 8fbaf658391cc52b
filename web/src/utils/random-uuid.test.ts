/*
 * Replaces the global `crypto` to reach the branches of `randomUUID` that a platform with its own
 * function would skip.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { randomUUID } from './random-uuid'

afterEach(() => vi.unstubAllGlobals())

const VERSION_4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

it('draws its own UUIDs where the platform has no function for it', () => {
  // Taken before the stub is in place; read later, it would be the stub, which would then call
  // itself without end.
  const { crypto } = globalThis
  vi.stubGlobal('crypto', {
    getRandomValues: (bytes: Uint8Array<ArrayBuffer>) => crypto.getRandomValues(bytes),
  })
  const drawn = Array.from({ length: 50 }, randomUUID)
  for (const id of drawn) expect(id).toMatch(VERSION_4)
  expect(new Set(drawn).size).toBe(drawn.length)
})

it('refuses to draw from anything but a secure source', () => {
  vi.stubGlobal('crypto', {})
  expect(randomUUID).toThrow('Secure random number generation is unavailable')
})
