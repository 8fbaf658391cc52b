import { expect, it } from 'vitest'
import { h, KeepAlive, nextTick, ref } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { proxyChangeOf, proxyFormProblems } from './proxy-form'
import WorkspaceEgressProxy from './workspace-egress-proxy.vue'

const form = { address: 'proxy.test:1080', username: '', password: '', tls: false, tlsServerName: '' }

it.each([
  [{ address: ' [::1]:8080 ' }, []],
  [{ address: ' ' }, ['address']],
  [{ address: 'proxy.test' }, ['address']],
  [{ username: 'ann' }, ['password']],
  [{ username: ' ', password: 'secret' }, ['username']],
  [{ username: 'ann', password: ' ' }, []],
])('finds the bad fields of %j', (change, fields) => {
  expect(Object.keys(proxyFormProblems({ ...form, ...change }))).toEqual(fields)
})

it('sends the password as typed, and a server name only with TLS', () => {
  const filled = { ...form, username: ' ann ', password: ' secret ', tlsServerName: 'edge.test' }
  expect(proxyChangeOf(filled)).toEqual({
    address: form.address,
    username: 'ann',
    password: ' secret ',
    tls: false,
  })
  expect(proxyChangeOf({ ...filled, tls: true }).tls_server_name).toBe('edge.test')
})

it('closes its dialog with the tab, which stays alive while another one shows', async () => {
  const isShown = ref(true)
  const row = () => isShown.value && h(WorkspaceEgressProxy, { botId: 'b', computerStatus: 'running' })
  const tab = { render: () => h(KeepAlive, () => row() || undefined) }
  const answers = { 'GET /bots/b/container/egress-proxy': { configured: false } }
  const { wrapper } = await mountWithAnswers(tab, {}, answers)
  const dialog = () => document.querySelector('[role=dialog]')
  await wrapper.get('button').trigger('click')
  await expect.poll(dialog).not.toBeNull()
  isShown.value = false
  await nextTick()
  await expect.poll(dialog).toBeNull()
})

it('shows a proxy whose saving was not answered', async () => {
  const path = '/bots/b/container/egress-proxy'
  let stored: object = { configured: false }
  const answers = {
    [`GET ${path}`]: () => stored,
    [`PUT ${path}`]: () => {
      stored = { configured: true, state: 'applied', address: form.address }
      throw new TypeError('Failed to fetch')
    },
  }
  const { wrapper } = await mountWithAnswers(
    WorkspaceEgressProxy,
    { botId: 'b', computerStatus: 'running' },
    answers,
  )
  await wrapper.get('button').trigger('click')
  await expect.poll(() => document.querySelector('[role=dialog] input')).not.toBeNull()
  const address = document.querySelector<HTMLInputElement>('[role=dialog] input')!
  address.value = form.address
  address.dispatchEvent(new Event('input'))
  document.querySelector('[role=dialog] form')!.dispatchEvent(new Event('submit'))
  await expect.poll(() => wrapper.text()).toContain('Enabled')
})
