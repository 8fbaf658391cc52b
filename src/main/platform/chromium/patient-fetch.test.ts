/*
 * Sends the same request through the plain `fetch` and through `patientFetch` to a silent local
 * server, moves a faked clock on by 20 minutes, and expects only the second to get its answer.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { patientFetch } from './patient-fetch'

it('waits for an answer on which the plain fetch gives up', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => {
    vi.useRealTimers()
    server.close().closeAllConnections()
  })

  const plain = fetch(url).catch((error: Error) => error.cause)
  // The first request must have arrived before the second is sent, so that the `response` taken
  // below belongs to `patientFetch`.
  await once(server, 'request')
  const patient = patientFetch(url, {})
  const [, response] = (await once(server, 'request')) as [unknown, ServerResponse]
  await vi.advanceTimersByTimeAsync(20 * 60_000)
  response.end('imported')

  expect(await (await patient).text()).toBe('imported')
  expect(await plain).toMatchObject({ code: 'UND_ERR_HEADERS_TIMEOUT' })
})
