import * as sdk from '@tavro/sdk'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { useWeixinLogin } from './useWeixinLogin'

vi.mock('@tavro/sdk', () => ({
  postBotsByBotIdChannelWeixinQrStart: vi.fn(),
  postBotsByBotIdChannelWeixinQrPoll: vi.fn(),
}))

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => vi.useRealTimers())

/** Every poll waits until the test answers it; no answer is a failed request. */
function setUp(code: object = { qr_code: 'one' }) {
  const polls: { body: object; answer: (data?: object) => Promise<unknown> }[] = []
  vi.mocked(sdk.postBotsByBotIdChannelWeixinQrStart).mockResolvedValue({ data: code } as never)
  vi.mocked(sdk.postBotsByBotIdChannelWeixinQrPoll).mockImplementation(
    ({ body }) =>
      new Promise<unknown>((resolve) => {
        function answer(data?: object) {
          resolve({ data })
          return vi.advanceTimersByTimeAsync(3000)
        }
        polls.push({ body: { ...body }, answer })
      }) as never,
  )
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const onConnected = vi.fn()
  return { login: scope.run(() => useWeixinLogin('b', onConnected))!, polls, onConnected }
}

it('pauses for the number, sends it again after a lost poll, and asks anew when it was wrong', async () => {
  const { login, polls, onConnected } = setUp()
  await login.startLogin()
  await polls[0]!.answer({ status: 'need_verify_code', poll_host: 'east' })
  expect([polls.length, login.wasNumberRejected]).toEqual([1, false])

  login.submitVerifyCode('12')
  await polls[1]!.answer()
  expect(polls[2]!.body).toEqual({ qr_code: 'one', poll_host: 'east', verify_code: '12' })
  await polls[2]!.answer({ status: 'need_verify_code' })
  expect(login.wasNumberRejected).toBe(true)

  login.submitVerifyCode('34')
  await polls[3]!.answer({ status: 'scanned' })
  expect(polls[4]!.body).toEqual({ qr_code: 'one', poll_host: 'east' })
  await polls[4]!.answer({ status: 'already_bound' })
  expect([login.view, polls.length, onConnected.mock.calls.length]).toEqual(['success', 5, 1])
})

it('drops the answer for an earlier code', async () => {
  const { login, polls } = setUp()
  await login.startLogin()
  login.cancel()
  await login.startLogin()
  await polls[0]!.answer({ status: 'expired' })
  expect([login.view, login.status, polls.length]).toEqual(['showing', '', 2])
})

it('fails when the server gives nothing to draw', async () => {
  const { login, polls } = setUp({})
  await login.startLogin()
  expect([login.view, polls.length]).toEqual(['error', 0])
})
