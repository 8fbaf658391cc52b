import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import ConnectedAccountsSection from './connected-accounts-section.vue'

const LIST = 'GET /users/me/channel-identities'
const CHANNEL = 'GET /bots/atlas/channel/slack'
const listOf = (...ids: string[]) => ({ items: ids.map((id) => ({ id, channel_identity_id: id })) })

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  vi.spyOn(toast, 'success')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function start(changes: Answers = {}) {
  const answers: Answers = {
    [LIST]: listOf('anna'),
    [CHANNEL]: { disabled: false },
    'GET /bots': { items: [{ id: 'atlas' }] },
    'GET /channels': [{ type: 'web', configless: true }, { type: 'slack' }],
    'POST /users/me/channel-links': {
      token: 'C0DE',
      expires_at: new Date(Date.now() + 90_000).toISOString(),
    },
    ...changes,
  }
  const { wrapper, calls } = await mountWithAnswers(ConnectedAccountsSection, {}, answers)
  async function issue() {
    await wrapper
      .findAll('button')
      .find((button) => button.text() === 'Get Link Code')!
      .trigger('click')
    await flushPromises()
  }
  async function wait(seconds: number) {
    vi.advanceTimersByTime(seconds * 1000)
    await flushPromises()
  }
  return { wrapper, calls, answers, issue, wait }
}

it.each([
  ['a disabled channel', { [CHANNEL]: { disabled: true } }, /^Connected AccountsNo IM bot connected yet/],
  ['no channel', { [CHANNEL]: 404 }, /No IM bot connected yet/],
  ['a failed check', { [CHANNEL]: 500 }, /anna.*Failed to load/],
  ['a failed list', { [LIST]: 500 }, /^Connected AccountsFailed to load/],
])('offers no code with %s', async (_case, answers, text) => {
  const { wrapper } = await start(answers)
  expect(wrapper.text()).toMatch(text)
  expect(wrapper.text()).not.toContain('Get Link Code')
})

it('reports a link only for an account that came after the code, also in place of another', async () => {
  const { wrapper, answers, issue, wait } = await start()
  answers[LIST] = listOf('anna', 'linked elsewhere')
  await issue()
  expect(wrapper.text()).toContain('Expires in 1:30')
  await wait(3)
  expect(toast.success).not.toHaveBeenCalled()

  answers[LIST] = listOf('anna', 'ben')
  await wait(3)
  expect(toast.success).toHaveBeenCalledExactlyOnceWith('Account linked')
  expect(wrapper.text()).not.toContain('/link C0DE')
})

it('offers a code for as long as the server takes it when this computer has the wrong time', async () => {
  const serverTime = Date.now() - 3600_000
  const link = { token: 'C0DE', expires_at: new Date(serverTime + 90_000).toISOString() }
  const headers = { Date: new Date(serverTime).toUTCString() }
  const { wrapper, issue } = await start({
    'POST /users/me/channel-links': Response.json(link, { headers }),
  })
  await issue()
  expect(wrapper.text()).toMatch(/Expires in 1:[23]/)
})

it('keeps the pressed button through a failed poll', async () => {
  const { wrapper, answers, issue, wait } = await start()
  const pressed = wrapper.findAll('button').find((button) => button.text() === 'Get Link Code')!
  await issue()
  answers[LIST] = 500
  await wait(3)
  expect(wrapper.text()).toContain('Failed to load')
  expect(wrapper.element.contains(pressed.element)).toBe(true)
})

it('stops asking once the code has expired', async () => {
  const { wrapper, calls, issue, wait } = await start()
  await issue()
  await wait(90)
  expect(wrapper.text()).toContain('This code has expired')
  const asked = calls.length
  await wait(30)
  expect(calls).toHaveLength(asked)
})
