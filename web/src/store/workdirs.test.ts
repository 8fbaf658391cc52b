import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { fetchWorkdirs } from '@/composables/api/useWorkdirs'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import type { Workdir } from './chat/types'
import { useWorkdirsStore } from './workdirs'

vi.mock('@/composables/api/useWorkdirs', () => ({ fetchWorkdirs: vi.fn() }))

const folders: Workdir[] = [
  { id: 'harbour', target_kind: 'native' },
  { id: 'laptop', target_kind: 'remote' },
  { id: 'old', target_kind: 'native', archived: true },
]

beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
  vi.mocked(fetchWorkdirs).mockReset().mockResolvedValue(folders)
})

it('reads a bot’s folders once for all who ask, and again after a failure or on request', async () => {
  const store = useWorkdirsStore()
  vi.mocked(fetchWorkdirs).mockRejectedValueOnce(new TypeError('offline'))
  await expect(store.ensureWorkdirs('atlas')).rejects.toThrow('offline')
  await Promise.all([store.ensureWorkdirs('atlas'), store.ensureWorkdirs(' atlas ')])
  await store.ensureWorkdirs('atlas')
  expect(fetchWorkdirs).toHaveBeenCalledTimes(2)
  expect(store.workdirsFor('atlas')).toEqual(folders)
  await store.refreshWorkdirs('atlas')
  expect(fetchWorkdirs).toHaveBeenCalledTimes(3)
})

it('reads the folders again after a change, also when an earlier reading is still on its way', async () => {
  const answers: ((workdirs: Workdir[]) => void)[] = []
  vi.mocked(fetchWorkdirs).mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  const store = useWorkdirsStore()
  const changes = [store.ensureWorkdirs('atlas'), store.refreshWorkdirs('atlas')]
  answers[0]?.([])
  await vi.waitFor(() => expect(answers.length).toBe(2))
  answers[1]?.(folders)
  await Promise.all(changes)
  expect(store.workdirsFor('atlas')).toEqual(folders)
})

it('starts new chats in the chosen folder as long as it can be used', async () => {
  const store = useWorkdirsStore()
  store.setWorkingWorkdir('atlas', 'laptop')
  expect(store.sessionWorkdirIdFor('atlas')).toBe('')
  await store.ensureWorkdirs('atlas')
  expect(store.sessionWorkdirIdFor('atlas')).toBe('laptop')
  expect(store.sessionWorkdirIdFor('atlas', { externalAgent: true })).toBe('')
  store.setWorkingWorkdir('atlas', 'old')
  expect(store.workingWorkdirFor('atlas')).toBeUndefined()
  store.setWorkingWorkdir('atlas', 'harbour')
  expect(store.sessionWorkdirIdFor('atlas', { externalAgent: true })).toBe('harbour')
  store.setWorkingWorkdir('atlas', ' ')
  expect(store.sessionWorkdirIdFor('atlas')).toBe('')
})

it('drops what is still on its way at the sign-out', async () => {
  const store = useWorkdirsStore()
  await store.ensureWorkdirs('atlas')
  const late = store.ensureWorkdirs('mira')
  notifyAuthSessionCleared('logout')
  await late
  expect([store.workdirsFor('atlas'), store.workdirsFor('mira')]).toEqual([[], []])
})

it('drops the former person’s late answer while the next person’s is on its way', async () => {
  const answers: ((workdirs: Workdir[]) => void)[] = []
  vi.mocked(fetchWorkdirs).mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  const store = useWorkdirsStore()
  const former = store.ensureWorkdirs('atlas')
  notifyAuthSessionCleared('unauthorized')
  const next = store.ensureWorkdirs('atlas')

  answers[0]?.(folders)
  await former
  expect(store.workdirsFor('atlas')).toEqual([])
  answers[1]?.([{ id: 'own' }])
  await next
  expect(store.workdirsFor('atlas')).toEqual([{ id: 'own' }])
})
