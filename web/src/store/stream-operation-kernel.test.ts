import { toast } from '@tavro/ui'
import { expect, it, vi } from 'vitest'
import { currentTeamId } from '@/lib/api-client'
import { operationsWorld } from './operations.fixtures'
import { createStreamOperationKernel, type StreamOperation } from './stream-operation-kernel'

const ids = { key: 'mira/node', botId: 'mira', teamId: 'team-a' }

function createKernel(consume: (operation: StreamOperation) => Promise<void>) {
  const kernel = createStreamOperationKernel<StreamOperation>({
    router: { push: vi.fn() },
    actionLabel: () => 'View bot Apps',
    unknownTitle: String,
    failedTitle: String,
    doneNotice: () => ({ message: '' }),
    resetForRun() {},
    invalidateOnSettle() {},
    consume,
  })
  const start = () =>
    kernel.startOperation({ ...ids, create: () => ({ ...ids, status: 'running', lines: [], error: '' }) })
  return { kernel, start }
}

it('frees the bot when a watched run throws, and hands its viewer on to the next start', async () => {
  const { pass, toasts } = await operationsWorld()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The reader throws while the record is still "running", so it is settling that must turn the
  // status into "error".
  const { kernel, start } = createKernel(() => Promise.reject(new Error('a bug')))

  start()
  // Registered before the run settles; an unwatched operation would be forgotten and announced.
  // The second start is not viewed anew, so the missing toast shows that the viewer was kept.
  kernel.view(ids.key, 'dialog')
  await pass()
  expect(start().kind).toBe('started')
  await pass()
  expect([kernel.getByKey(ids.key)?.status, toasts]).toEqual(['error', []])
})

it.each([
  ['team-a', 'View bot Apps'],
  ['team-b', undefined],
])('leads from the toast, seen in %s, to the bot only where it can be opened', async (team, label) => {
  const { pass } = await operationsWorld()
  createKernel(async (operation) => void (operation.status = 'done')).start()
  // The run settles only after an await, so the announcement already compares the operation's team
  // with this one.
  currentTeamId.value = team
  await pass()
  expect(vi.mocked(toast.success).mock.lastCall?.[1]?.action?.label).toBe(label)
})
