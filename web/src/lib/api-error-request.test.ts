import { toast, toasts } from '@tavro/ui'
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { loadLocaleMessages } from '@/i18n/catalogs'
import { reportingFetch, resetUnauthorizedNotice, setupApiClient } from './api-client'
import { isApiErrorAnswered } from './api-error'
import { resolveApiErrorMessage } from './api-error-text'
import { apiErrorToastOptions, toastApiError } from './api-error-toast'
import { sendRequest } from './api-error-request'

let answers: (() => Response | Promise<Response>)[]
let sent = 0
const refusal = () =>
  Response.json({ status: 500 }, { status: 500, headers: { 'X-Request-ID': `r${++sent}` } })
const lost = () => Promise.reject(new TypeError('Failed to fetch'))
const put = async (path: string) => {
  const response = await reportingFetch(new Request(`http://server.test${path}`, { method: 'PUT' }))
  if (!response.ok) toastApiError({ requestId: response.headers.get('X-Request-ID') }, 'Failed to save')
}

beforeAll(() => loadLocaleMessages('en'))
beforeEach(() => {
  toast.dismiss()
  answers = []
  setupApiClient({ fetch: async () => answers.shift()!() })
})

it('takes the toast of a failure away when the same request is made again', async () => {
  answers = [refusal, refusal, refusal, () => new Response()]
  await put('/providers/1?team_id=a')
  await put('/providers/2')
  await put('/providers/1')
  expect(toasts.map(({ title }) => title)).toEqual(['Failed to save', 'Failed to save'])
  await put('/providers/1')
  expect(toasts.map(({ id }) => id)).toEqual(['PUT /providers/2'])
})

it('takes the word of a lost answer away when the same request is made again', async () => {
  answers = [lost, lost, () => new Response()]
  await put('/providers/1').catch((failure: unknown) => toastApiError(failure, 'Failed to save'))
  // It may have been done.
  expect(toasts).toMatchObject([
    { title: 'Failed to save (unconfirmed)', description: expect.stringMatching(/^No answer came/) },
  ])
  await put('/providers/1')
  expect(toasts).toEqual([])
})

it('takes the word of the desktop shell that there was no answer for a lost answer', async () => {
  const headers = { 'X-Tavro-No-Answer': '1' }
  const away = () => new Response('connect ECONNREFUSED', { status: 502, headers })
  answers = [away, away]
  const failure: unknown = await put('/providers/1').catch((error: unknown) => error)
  expect(isApiErrorAnswered(failure)).toBe(false)
  expect(resolveApiErrorMessage(failure, '')).toMatch(/^No answer came from the server/)
})

it('takes it away also when the next try has files, which go to an address of their own', async () => {
  answers = [refusal, () => new Response()]
  await put('/tickets')
  await put('/tickets:upload')
  expect(toasts).toEqual([])
})

it('says what has failed, and below it why', () => {
  toastApiError({ status: 403 }, 'Failed to update model')
  expect(toasts[0]).toMatchObject({
    title: 'Failed to update model',
    description: 'You do not have permission to perform this action.',
  })
})

it('keeps the toast of a failed read until a read succeeds', async () => {
  const read = () => reportingFetch('/list')
  answers = [refusal, refusal, () => new Response()]
  toast.error('Failed to load', apiErrorToastOptions(await read()))
  await read()
  expect(toasts).toHaveLength(1)
  await read()
  expect(toasts).toEqual([])
})

it('tells of an expired sign-in once, however many calls it has failed', () => {
  for (const requestId of ['one', 'other']) toastApiError({ status: 401, requestId }, 'Failed to load')
  expect(toasts).toHaveLength(1)
})

it('takes every failure away after a sign-in, and nothing else', () => {
  toast.success('Saved')
  toast.error('Sign in to continue.', apiErrorToastOptions({ requestId: 'other' }))
  resetUnauthorizedNotice()
  expect(toasts.map(({ title }) => title)).toEqual(['Saved'])
})

it('knows a request without an answer from a slip in our own code', async () => {
  answers = [lost]
  const failure: unknown = await reportingFetch('/x').catch((error: unknown) => error)
  expect(resolveApiErrorMessage(failure, 'Fallback')).toMatch(/^Network connection failed/)
})

const answered =
  (status: number, body: object = {}) =>
  () =>
    Response.json(body, { status })
const conflict = answered(409, { code: 'http.conflict' })

it.each([
  ['PUT /bots/1', [lost, answered(200)], 200],
  ['PATCH /bots/1', [lost, answered(200)], 200],
  ['DELETE /bots/1', [answered(504), answered(200)], 200],
  ['PUT /bots/1', [lost, lost], 'unanswered'],
  ['PUT /bots/1', [lost, conflict], 'unanswered'],
  ['PUT /bots/1', [conflict], 409],
  ['PUT /bots/1', [answered(500)], 500],
  ['PUT /bots/1', [answered(502, { code: 'provider.unreachable' })], 502],
  ['POST /bots', [lost], 'unanswered'],
  ['POST /bots', [answered(504)], 'unanswered'],
  ['GET /bots', [answered(504)], 504],
  ['PUT /bots/1/container/metrics', [lost], 'unanswered'],
  ['PUT /teams/1/owner', [lost], 'unanswered'],
] as const)('sends %s no more often than it may be repeated (%#)', async (request, given, outcome) => {
  const [method, path] = request.split(' ')
  const sent: string[] = []
  const send: typeof fetch = async (input) => {
    sent.push(await (input as Request).text())
    return given[sent.length - 1]!()
  }
  const body = method === 'GET' ? undefined : 'all of it'
  const call = sendRequest(send, new Request(`http://server.test${path}`, { method, body }))
  expect(
    await call.then(
      ({ status }) => status,
      (failure: unknown) => !isApiErrorAnswered(failure) && 'unanswered',
    ),
  ).toBe(outcome)
  expect(sent).toEqual(given.map(() => body ?? ''))
})

it('leaves a change alone that a newer one has replaced', async () => {
  let lose = () => {}
  answers = [() => new Promise((_, reject) => (lose = () => reject(new TypeError()))), answered(200)]
  const former = put('/bots/1')
  await put('/bots/1')
  lose()
  await expect(former).rejects.toThrow()
})

it('takes a deletion of what is gone for done', async () => {
  answers = [answered(404)]
  const deletion = new Request('http://server.test/bots/1', { method: 'DELETE' })
  expect(await reportingFetch(deletion)).toMatchObject({ ok: true })
})
