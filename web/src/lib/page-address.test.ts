import { expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { pageAddressOf } from './page-address'

const screen = { render: () => null }

async function openAt(start: string) {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', name: 'home', component: screen },
      { path: '/bot/:botName', name: 'bot', component: screen },
      { path: '/login', name: 'login', component: screen },
    ],
  })
  const address = pageAddressOf(router)
  await router.push(start)
  const becomes = (expected: string) =>
    vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe(expected))
  const name = (botName: string) => address.rename({ name: 'bot', params: { botName } })
  return { router, address, becomes, name }
}

it('drops a parameter and names the bot in one moment, every time the link is followed', async () => {
  const { router, address, becomes, name } = await openAt('/bot/mira')
  for (let visit = 0; visit < 5; visit++) {
    await router.push('/bot/b1?session=s1&notice=1&tab=files')
    void name('mira')
    expect(address.take('session', 'notice', 'schedule')).toEqual({
      session: 's1',
      notice: '1',
      schedule: '',
    })
    expect(address.take('session')).toEqual({ session: '' })
    await becomes('/bot/mira?tab=files')
  }
})

it('keeps what is written while the page gets its new name', async () => {
  const { address, becomes, name } = await openAt('/bot/b1')
  void name('mira')
  await Promise.resolve()
  await Promise.resolve()
  address.write('tab', 'files')
  await becomes('/bot/mira?tab=files')
})

it('leaves a link alone that is followed before the former one has gone', async () => {
  const { router, address, becomes } = await openAt('/bot/mira?session=s1')
  address.take('session')
  await router.push('/bot/mira?session=s2')
  await becomes('/bot/mira?session=s2')
  expect(address.take('session')).toEqual({ session: 's2' })
  await becomes('/bot/mira')
})

it.each(['push', 'back'] as const)('never stops a %s, however long its guard takes', async (way) => {
  const { router, becomes, address } = await openAt('/login')
  await router.push('/bot/mira')
  let letPass = () => {}
  router.beforeEach((to) =>
    to.name === 'login' ? new Promise<void>((resolve) => (letPass = resolve)) : undefined,
  )
  if (way === 'push') void router.push('/login')
  else router.back()
  // As when a sign-in ends: the bot goes in the same moment in which the page leaves.
  void address.rename({ name: 'home' })
  address.write('tab', 'files')
  await new Promise((resolve) => setTimeout(resolve, 5))
  letPass()
  await becomes('/login')
  await new Promise((resolve) => setTimeout(resolve, 5))
  expect(router.currentRoute.value.fullPath).toBe('/login')
})
