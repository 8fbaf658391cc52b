import { PiniaColada, useQueryCache } from '@pinia/colada'
import { createPinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { type ProviderWrites, useProviderWrites } from './provider-writes'

type Entry = { id?: string; vendor: string; key?: string; team?: string }

const DRAFT: Entry = { vendor: 'acme' }
let app: ReturnType<typeof createApp>
let onServer: Entry[]

beforeEach(() => {
  app = createApp({}).use(createPinia()).use(PiniaColada)
  onServer = []
  currentTeamId.value = 'north'
})

const cachedList = () => app.runWithContext(useQueryCache).getQueryData(['providers'])

function openPage() {
  const scope = effectScope()
  const onReplaced = vi.fn()
  const writesOf = app.runWithContext(() =>
    scope.run(() =>
      useProviderWrites<Entry>({
        listKey: 'providers',
        draftName: ({ vendor }) => vendor,
        onReplaced,
      }),
    ),
  )!
  return { writes: writesOf(DRAFT), onReplaced, close: () => scope.stop() }
}

const save = (writes: ProviderWrites<Entry>, key: string, answer = async () => {}) =>
  writes.run('save', async (stored) => {
    const id = stored?.id ?? `id-${onServer.length}`
    const record = { ...DRAFT, id, key, team: writes.request.headers['X-Team-ID'] }
    onServer = [...onServer.filter((each) => each.id !== id), record]
    await answer()
    writes.show(record)
  })

it('creates a draft once, although the page is left and opened again meanwhile', async () => {
  const first = openPage()
  const creation = save(first.writes, 'first')
  first.close()
  const second = openPage()
  await Promise.all([creation, save(second.writes, 'last')])
  expect(onServer).toMatchObject([{ key: 'last' }])
  expect(first.onReplaced).not.toHaveBeenCalled()
  expect(second.onReplaced).toHaveBeenCalledOnce()
})

it('drops the queue of a page that is left', () => {
  const idle = openPage()
  idle.close()
  expect(openPage().writes).not.toBe(idle.writes)
})

it.each([
  ['a team switch', () => (currentTeamId.value = 'south')],
  ['a sign-out', () => notifyAuthSessionCleared('logout')],
])('keeps waiting writes in their team and out of the list after %s', async (_, leave) => {
  const { writes } = openPage()
  const waiting = [save(writes, 'first'), save(writes, 'last')]
  leave()
  await Promise.all(waiting)
  expect(onServer).toMatchObject([{ key: 'last', team: 'north' }])
  expect(cachedList()).toBeUndefined()
  expect(openPage().writes).not.toBe(writes)
})
