import { toast, toasts } from '@tavro/ui'
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { loadLocaleMessages } from '@/i18n/catalogs'
import { reportingFetch, resetUnauthorizedNotice, setupApiClient } from './api-client'
import { isApiErrorAnswered } from './api-error'
import { resolveApiErrorMessage } from './api-error-text'
import { toastApiError } from './api-error-toast'

let answers: (() => Response | Promise<Response>)[]
const lost = () => Promise.reject(new TypeError('Failed to fetch'))
const failureOf = (method: string) =>
  reportingFetch(new Request('http://server.test/x', { method })).catch((failure: unknown) => failure)
const shown = () => toasts.map(({ title, description }) => description ?? title)

beforeAll(() => loadLocaleMessages('en'))
beforeEach(() => {
  toast.dismiss()
  answers = []
  setupApiClient({ fetch: async () => answers.shift()!() })
})

it('takes the word of the desktop shell that there was no answer for a lost answer', async () => {
  const headers = { 'X-Tavro-No-Answer': '1' }
  answers = [() => new Response('connect ECONNREFUSED', { status: 502, headers })]
  const failure = await failureOf('PUT')
  expect(isApiErrorAnswered(failure)).toBe(false)
  expect(resolveApiErrorMessage(failure, '')).toMatch(/^Network connection failed/)
})

it.each(['GET', 'PUT'])('knows a %s without an answer from a slip in our own code', async (method) => {
  answers = [lost]
  expect(resolveApiErrorMessage(await failureOf(method), 'Fallback')).toMatch(/^Network connection failed/)
  expect(answers).toEqual([])
})

it('takes a deletion of what is gone for done', async () => {
  answers = [() => Response.json({}, { status: 404 })]
  expect(await failureOf('DELETE')).toMatchObject({ ok: true })
})

it('says in one text what has failed and why, once for equal failures', () => {
  for (const requestId of ['one', 'other']) toastApiError({ status: 403, requestId }, 'Failed to save')
  toastApiError({ status: 403 }, 'Failed to delete', { prefixFallback: false })
  toastApiError({ status: 499 }, 'Failed to load')
  const reason = 'You do not have permission to perform this action.'
  expect(shown()).toEqual([`Failed to save: ${reason}`, reason])
  expect(toasts[0]).toMatchObject({ textAction: { label: 'Request ID: other' } })
})

it('tells of an expired sign-in once, however many calls it has failed, until the next sign-in', () => {
  toast.success('Saved')
  for (const text of ['Failed to load', 'Failed to save'])
    toastApiError({ status: 401, requestId: text }, text)
  expect(shown()).toEqual(['Saved', 'Sign in to continue.'])
  resetUnauthorizedNotice()
  expect(shown()).toEqual(['Saved'])
})
