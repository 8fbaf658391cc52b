/*
 * Runs the store against a stream that the test feeds event by event, then checks what the user
 * and the server get to see: the toasts, the cached tool list and the bodies of the requests.
 */
import { expect, it } from 'vitest'
import { useDependencyOperationsStore } from './dependency-operations'
import { operationsWorld } from './operations.fixtures'

const update = { botId: 'mira', item: { id: 'node', name: 'Node.js' }, action: 'update' } as const
const STARTED = { type: 'started', dependency_id: 'node', definition_revision: 'chosen' }

// The stream that ends after a log line never reported an outcome, so the operation is still
// "running" at its end and counts as unconfirmed, not as failed.
it.each([
  [{ type: 'done', version: 'v2' }, 'success: Node.js updated'],
  [{ type: 'error', message: '' }, 'error: Node.js: operation failed'],
  [
    { type: 'error', message: '', code: 'workspace_dependency_operation_unknown' },
    'warning: Result not confirmed',
  ],
  [{ type: 'log', stream: 'stdout', data: 'and then nothing' }, 'warning: Result not confirmed'],
  [{ type: 'done', entrypoints: ['a list'] }, 'warning: Result not confirmed'],
])('announces a stream that ends with %o', async (event, expected) => {
  const { send, endStream, toasts } = await operationsWorld()
  useDependencyOperationsStore().start(update)
  await send(STARTED, event)
  await endStream()
  expect(toasts).toEqual([expected])
})

it('marks the tool in the cached list, and retries at the revision that the server chose', async () => {
  const { send, endStream, pass, requests, queryCache } = await operationsWorld()
  const key = ['bot-dependencies', 'mira']
  queryCache.setQueryData(key, { items: [{ id: 'node', status: 'failed' }, { id: 'python' }] })
  const store = useDependencyOperationsStore()
  const operation = store.start(update).operation!
  // The mark is there before any event arrives, and the other row stays as it was.
  expect(queryCache.getQueryData(key)).toEqual({
    items: [{ id: 'node', status: 'updating' }, { id: 'python' }],
  })

  store.view(operation.key, 'dialog')
  await send(STARTED, { type: 'error', message: '' })
  await endStream()
  store.retry(operation.key)
  await pass()
  // The first request names no revision. The "started" event then stores "chosen" on the
  // operation, and the retry sends it.
  expect(requests.map(({ body }) => body)).toEqual(['', '{"definition_revision":"chosen"}'])
})
