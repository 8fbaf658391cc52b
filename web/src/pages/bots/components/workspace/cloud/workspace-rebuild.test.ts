import { expect, it, onTestFinished, vi } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import WorkspaceRebuild from './workspace-rebuild.vue'

const path = '/bots/b/container/rebuild'

const find = (name: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === name)

async function click(...names: string[]) {
  for (const name of names) {
    await expect.poll(() => find(name)).toBeDefined()
    find(name)!.click()
  }
}

it('offers no retry of a step once another window has begun another rebuild', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  let id = 'mine'
  const answers = {
    [`GET ${path}`]: () => ({ rebuild_id: id, state: 'READY' }),
    [`GET ${path}/options`]: { available: true },
    [`POST ${path}/actions`]: 503,
  }
  await mountWithAnswers(WorkspaceRebuild, { botId: 'b' }, answers)

  await click('Activate new computer', 'Confirm')
  await expect.poll(() => find('Retry')).toBeDefined()
  await vi.advanceTimersByTimeAsync(3000)
  expect(find('Retry')).toBeDefined()

  id = 'theirs'
  await vi.advanceTimersByTimeAsync(3000)
  await expect.poll(() => find('Retry')).toBeUndefined()
  expect(find('Activate new computer')).toBeDefined()
})

it('retries no start once another window has switched to a new computer', async () => {
  let record = {}
  const start = vi.fn(() => {
    record = { rebuild_id: 'theirs', state: 'SUCCEEDED', source_retained: true }
    return 409
  })
  const target = { provider_id: 'eu', classes: [{ code: 'light' }] }
  await mountWithAnswers(
    WorkspaceRebuild,
    { botId: 'b' },
    {
      [`GET ${path}`]: () => record,
      [`GET ${path}/options`]: { available: true, targets: [target] },
      [`POST ${path}`]: start,
    },
  )
  await click('Prepare new computer', 'Confirm')
  await expect.poll(() => find('Delete old computer')).toBeDefined()
  await click('Retry')
  await expect.poll(() => find('Retry')).toBeUndefined()
  expect(start).toHaveBeenCalledOnce()
})
