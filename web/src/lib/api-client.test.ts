import { deleteBotsByBotIdSessionsBySessionId, getBotsByBotIdSessionsEvents, getPing } from '@tavro/sdk'
import { beforeEach, expect, it, vi } from 'vitest'
import { reportingFetch, resetUnauthorizedNotice, sdkApiUrl, setupApiClient } from './api-client'
import { apiErrorCorrelation, apiErrorStatus } from './api-error'

const server = vi.fn<typeof fetch>()

beforeEach(() => {
  server.mockReset().mockImplementation(async () => new Response(null, { status: 204 }))
  setupApiClient({ baseUrl: 'http://localhost/api/tavro', fetch: server })
})

const deleteSession = (session_id: string) =>
  deleteBotsByBotIdSessionsBySessionId({ path: { bot_id: 'b1', session_id } })

it.each(['.', '..'])('refuses the path value "%s" before anything is sent', async (value) => {
  await expect(deleteSession(value)).rejects.toThrow('Invalid path value')
  await expect(getBotsByBotIdSessionsEvents({ path: { bot_id: value } })).rejects.toThrow(
    'Invalid path value',
  )
  expect(() => sdkApiUrl({ url: '/bots/{id}', path: { id: value } })).toThrow('Invalid path value')
  expect(server).not.toHaveBeenCalled()
})

it.each([
  ['...', '...'],
  ['../x', '..%2Fx'],
  ['%2e%2e', '%252e%252e'],
])('keeps the path value "%s" in its segment', async (value, segment) => {
  await deleteSession(value)
  expect(server.mock.calls[0]?.[0]).toHaveProperty(
    'url',
    `http://localhost/api/tavro/bots/b1/sessions/${segment}`,
  )
})

it.each([
  ['{"code":"internal"}', 'from-header'],
  ['Bad gateway', 'from-header'],
  ['', 'from-header'],
  ['{"code":"internal","request_id":"from-body"}', 'from-body'],
])('a failure with the body %j keeps its status and the request id %s', async (body, requestId) => {
  server.mockResolvedValue(new Response(body, { status: 500, headers: { 'X-Request-ID': 'from-header' } }))
  const { error } = await getPing()
  expect(apiErrorStatus(error)).toBe(500)
  expect(apiErrorCorrelation(error).requestId).toBe(requestId)
})

it('takes no late answer from before a sign-in for its end', async () => {
  const onUnauthorized = vi.fn()
  setupApiClient({ fetch: server, onUnauthorized })
  const refusal = new Response(null, { status: 401 })
  let refuse!: (answer: Response) => void
  server.mockReturnValueOnce(new Promise((resolve) => (refuse = resolve)))
  const late = reportingFetch('/bots')
  resetUnauthorizedNotice()
  refuse(refusal)
  await late
  expect(onUnauthorized).not.toHaveBeenCalled()
  server.mockResolvedValue(refusal)
  await reportingFetch('/bots')
  expect(onUnauthorized).toHaveBeenCalledOnce()
})
