import { expect, it, onTestFinished } from 'vitest'
import { effectScope } from 'vue'
import { operationsWorld } from '@/store/operations.fixtures'
import { useDirectAgentOAuth } from './useDirectAgentOAuth'

const DEVICE = 'POST /bots/mira/agents/one/login/device'
const OFFER = { login_id: 'login', user_code: 'ABCD', verification_url: 'https://vendor.example/device' }

async function signIn(offer: object = OFFER) {
  const world = await operationsWorld()
  world.answers[`${DEVICE}/authorize`] = offer
  world.answers[`${DEVICE}/poll`] = { status: 'pending' }
  world.answers[`${DEVICE}/cancel`] = 500
  const scope = effectScope()
  const login = scope.run(() =>
    useDirectAgentOAuth(
      () => 'mira',
      () => 'one',
      () => 'codex',
      () => 'It failed',
    ),
  )!
  onTestFinished(() => scope.stop())
  const sent = () => world.requests.map(({ call }) => call.slice(DEVICE.length + 1))
  return { ...world, login, scope, sent, started: login.authorizeDevice() }
}

it.each([
  { verification_url: 'javascript:alert(1)' },
  { verification_url: 'file:///etc/passwd' },
  { verification_url: 'tavro://sign-in', code_required: true },
  { login_id: ' ' },
  { user_code: '' },
])('refuses an offer with %o', async (change) => {
  const { login, started } = await signIn({ ...OFFER, ...change })
  expect(await started).toBe(false)
  expect([login.pendingLogin.value, login.error.value]).toEqual([undefined, 'It failed'])
})

it.each([
  [{ status: 'success' }, 'success', /^$/],
  [{ status: 'denied' }, 'denied', /^It failed$/],
  [{ status: 'unknown', code: 'agent_authorization.expired' }, 'unknown', /has expired/],
  [500, 'error', /./],
])('polls until the answer %j', async (answer, status, error) => {
  const { login, answers, pass, sent } = await signIn()
  await pass(4500)
  answers[`${DEVICE}/poll`] = answer
  await pass(60_000)
  expect(sent()).toEqual(['authorize', 'poll', 'poll', 'poll'])
  expect(login.status.value).toBe(status)
  expect(login.error.value).toMatch(error)
})

it('drops the answer of a poll that was under way at the cancel', async () => {
  const { login, answers, pass, sent } = await signIn()
  answers[`${DEVICE}/poll`] = {
    toJSON() {
      login.cancelDevice()
      return { status: 'success' }
    },
  }
  await pass(60_000)
  expect(sent()).toEqual(['authorize', 'poll', 'cancel'])
  expect([login.status.value, login.error.value]).toEqual([undefined, ''])
})

it.each([true, false])('cancels once when the screen is left (offer arrived: %s)', async (hasArrived) => {
  const { scope, started, pass, sent } = await signIn()
  if (hasArrived) await started
  scope.stop()
  await pass(60_000)
  expect(sent()).toEqual(['authorize', 'cancel'])
})

it('never polls for a pasted code, and sends neither a blank one nor one after a rejection', async () => {
  const { login, answers, pass, sent } = await signIn({ ...OFFER, user_code: '', code_required: true })
  answers[`${DEVICE}/code`] = 400
  await pass(60_000)
  for (const code of ['  ', 'wrong', 'again']) await login.submitCode(code)
  expect(sent()).toEqual(['authorize', 'code'])
  expect(login.status.value).toBe('error')
})
