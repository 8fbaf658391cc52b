import { expect, it, vi } from 'vitest'
import { operationsWorld } from './operations.fixtures'
import { createStreamOperationKernel, type StreamOperation } from './stream-operation-kernel'

it('frees the bot when a watched run throws, and hands its viewer on to the next start', async () => {
  const { pass, toasts } = await operationsWorld()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const kernel = createStreamOperationKernel<StreamOperation>({
    router: { push: vi.fn() },
    actionLabel: String,
    unknownTitle: String,
    failedTitle: String,
    doneNotice: () => ({ message: '' }),
    resetForRun() {},
    invalidateOnSettle() {},
    consume: () => Promise.reject(new Error('a bug')),
  })
  const ids = { key: 'mira/node', botId: 'mira' }
  const start = () =>
    kernel.startOperation({ ...ids, create: () => ({ ...ids, status: 'running', lines: [], error: '' }) })

  start()
  kernel.view(ids.key, 'dialog')
  await pass()
  expect(start().kind).toBe('started')
  await pass()
  expect([kernel.getByKey(ids.key)?.status, toasts]).toEqual(['error', []])
})
