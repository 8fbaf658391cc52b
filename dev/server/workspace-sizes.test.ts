/*
 * Checks which workspace sizes the server accepts, first as a self-hosted one and then with the
 * cloud runtime switched on. The steps build on each other in one test, as nothing reseeds the
 * server in between.
 */
import type { WorkspaceMetrics } from '@tavro/sdk'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer } from './testing'
import { botIds } from './world/bots'

const GIB = 1024 ** 3

let server: Awaited<ReturnType<typeof startTestServer>>
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/**
 * Takes whole or broken cores, and memory and disk in GiB: 1.5 cores are sent as 1500 millicores.
 */
const resize = (botId: string, cores: number, memory: number, disk: number) =>
  server.as('elena').call<WorkspaceMetrics>('PUT', `/api/tavro/bots/${botId}/container/metrics`, {
    resource_limits: { cpu_millicores: cores * 1000, memory_bytes: memory * GIB, storage_bytes: disk * GIB },
  })

it('takes any size on a self-hosted server, and only classes within the plan in the cloud', async () => {
  expect((await resize(botIds.mira, 1.5, 3, 20)).body.resource_limits?.requires_recreate).toBe(true)

  await server.control({ do: 'capabilities', cloud_runtime: true })
  expect((await resize(botIds.mira, 8, 16, 30)).body.resource_limits?.requires_recreate).toBe(false)
  // These follow the accepted 8 cores, 16 GiB and 30 GiB of disk: an odd pair of cores and memory,
  // a disk 1 GiB smaller than the present one, a very large disk, and a second bot asking for the
  // same class.
  const refusals = [
    await resize(botIds.mira, 3, 3, 30),
    await resize(botIds.mira, 8, 16, 29),
    await resize(botIds.mira, 8, 16, 500),
    await resize(botIds.atlas, 8, 16, 20),
  ]
  expect(refusals.map(({ status }) => status)).toEqual([422, 400, 409, 409])
})
