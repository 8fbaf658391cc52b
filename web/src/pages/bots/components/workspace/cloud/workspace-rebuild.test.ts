import { expect, it, onTestFinished, vi } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import WorkspaceRebuild from './workspace-rebuild.vue'

it('offers no retry of a step once another window has begun another rebuild', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const path = '/bots/b/container/rebuild'
  let id = 'mine'
  const answers = {
    [`GET ${path}`]: () => ({ rebuild_id: id, state: 'READY' }),
    [`GET ${path}/options`]: { available: true },
    [`POST ${path}/actions`]: 503,
  }
  await mountWithAnswers(WorkspaceRebuild, { botId: 'b' }, answers)
  const find = (name: string) =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === name)

  for (const name of ['Activate new computer', 'Confirm']) {
    await expect.poll(() => find(name)).toBeDefined()
    find(name)!.click()
  }
  await expect.poll(() => find('Retry')).toBeDefined()
  await vi.advanceTimersByTimeAsync(3000)
  expect(find('Retry')).toBeDefined()

  id = 'theirs'
  await vi.advanceTimersByTimeAsync(3000)
  await expect.poll(() => find('Retry')).toBeUndefined()
  expect(find('Activate new computer')).toBeDefined()
})
