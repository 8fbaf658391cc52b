import type { ChannelConfigField } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { DOMWrapper, flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import { credentialsToSend, firstMissingField, orderedFields } from './channel-form'
import ChannelSettingsPanel from './channel-settings-panel.vue'

const page = new DOMWrapper(document.body)
const button = (name: string) => page.findAll('button').find((each) => each.text() === name)!
const tokenField = () => page.get<HTMLInputElement>('#channel-field-token')
const shownAddress = () => page.get<HTMLInputElement>('input[readonly]').element.value
const FIELDS = { token: { type: 'secret', required: true }, inbound_mode: {}, encrypt_key: {} }
const metaOf = (type: string, fields: Record<string, ChannelConfigField> = FIELDS) => ({
  type,
  config_schema: { fields },
})
const item = (type: string, credentials?: object) => ({
  meta: metaOf(type),
  config: { id: 'c 1', credentials },
  configured: true,
})
async function open(channelItem: object, answers: Answers = {}) {
  const onSaved = vi.fn()
  const props = { botId: 'b', channelItem, onSaved }
  const stored = { 'GET /bots/b/channel/slack': { id: 'c 1', credentials: { token: 'old' } } }
  return { onSaved, ...(await mountWithAnswers(ChannelSettingsPanel, props, { ...stored, ...answers })) }
}

afterEach(() => vi.restoreAllMocks())

it('orders required fields first, then by their order and key, without the state keys', () => {
  const fields = {
    z: {},
    a: {},
    second: { order: 2 },
    first: { order: 1 },
    must: { required: true },
    status: {},
  }
  expect(orderedFields(metaOf('x', fields)).map(({ key }) => key)).toEqual([
    'must',
    'first',
    'second',
    'a',
    'z',
  ])
})

it('sends a pasted token without the invisible characters around it', () => {
  expect(credentialsToSend({ token: '\u200B1:a b\t' })).toEqual({ token: '1:a b' })
})

it('sends false and 0, but does not let them fill a required field', () => {
  expect(credentialsToSend({ a: '', b: undefined, c: false, d: 0 })).toStrictEqual({ c: false, d: 0 })
  const missing = [' ', false, 0, 'x'].map(
    (a) => firstMissingField([{ key: 'a', required: true }], { a })?.key,
  )
  expect(missing).toEqual(['a', 'a', 'a', undefined])
})

it('keeps what is typed during a save unsaved, also over the refetch', async () => {
  let answer = (_config: object) => {}
  const saving = new Promise<object>((resolve) => (answer = resolve))
  const { wrapper, onSaved } = await open(item('slack', { token: 'old' }), {
    'PUT /bots/b/channel/slack': saving,
  })
  expect(button('Save Settings').element.disabled).toBe(true)
  await tokenField().setValue('sent')
  await button('Save Settings').trigger('click')
  await tokenField().setValue('typed later')
  answer({ id: 'c 1' })
  await vi.waitFor(() => expect(onSaved).toHaveBeenCalledOnce())
  await wrapper.setProps({ channelItem: item('slack', { token: 'sent' }) })
  expect(tokenField().element.value).toBe('typed later')
  expect(wrapper.text()).toContain('Unsaved')
})

it('keeps what was typed when the server refuses it', async () => {
  const { wrapper } = await open(item('slack', { token: 'old' }), { 'PUT /bots/b/channel/slack': 500 })
  await tokenField().setValue('new')
  await button('Save Settings').trigger('click')
  await vi.waitFor(() => expect(button('Save Settings').element.disabled).toBe(false))
  expect(tokenField().element.value).toBe('new')
  expect(wrapper.text()).toContain('Unsaved')
})

it('has the list read again after a save that ends when its screen has closed', async () => {
  let answer = (_config: object) => {}
  const saving = new Promise<object>((resolve) => (answer = resolve))
  const { wrapper, onSaved } = await open(item('slack', { token: 'old' }), {
    'PUT /bots/b/channel/slack': saving,
  })
  await tokenField().setValue('new')
  await button('Save Settings').trigger('click')
  wrapper.unmount()
  answer({ id: 'c 1' })
  await vi.waitFor(() => expect(onSaved).toHaveBeenCalledOnce())
})

it('offers no action until the credentials have arrived', async () => {
  const { wrapper } = await open(item('slack'))
  expect(wrapper.findAll('button').every(({ element }) => element.disabled)).toBe(true)
  await wrapper.setProps({ channelItem: item('slack', { token: 'late' }) })
  expect(tokenField().element.value).toBe('late')
})

it('shows a whole callback address, and saves no Feishu webhook without a secret', async () => {
  const refused = vi.spyOn(toast, 'error')
  const { calls } = await open(item('feishu', { token: 't', inbound_mode: ' Webhook' }))
  expect(shownAddress()).toBe('http://server.test/channels/feishu/webhook/c%201')
  await tokenField().setValue('other')
  await button('Save Settings').trigger('click')
  await flushPromises()
  expect(refused.mock.lastCall?.[0]).toContain('Encrypt Key')
  expect(calls).toEqual([])
})

it.each([
  [{ enabled: true, status: 'starting' }, 'Creating a Cloudflare Quick Tunnel'],
  [{ enabled: true, status: 'ready' }, 'Tunnel is unavailable'],
  [{ status: 'ready', public_base_url: 'https://10.0.0.1' }, 'must be a public HTTPS origin without'],
  [503, 'TAVRO_WEBHOOK_PUBLIC_BASE_URL'],
])('gives LINE no address, and says why, when the tunnel is %j', async (tunnel, warning) => {
  const { wrapper } = await open(item('line', { token: 't' }), { 'GET /webhook-tunnel/status': tunnel })
  await vi.waitFor(() => expect(wrapper.get('[role=status]').text()).toContain(warning))
  expect(wrapper.find('input[readonly]').exists()).toBe(false)
})
