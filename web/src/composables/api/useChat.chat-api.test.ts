/*
 * Checks what the chat functions send and how they read the answers, by putting a fake `fetch`
 * into the SDK's shared client. The fake records each request in `requests` and `bodies` and
 * replies with `answer`, which a test sets before its call. All three are reset before each test,
 * so no test sees another's traffic.
 */
import { client } from '@tavro/sdk'
import { beforeEach, describe, expect, it } from 'vitest'
import * as api from './useChat.chat-api'
import { fetchMessagesUI, locateMessageUI } from './useChat.message-api'

let requests: string[]
let bodies: unknown[]
/**
 * `undefined` stands for a 204 response without a body. Any other value is sent as JSON.
 */
let answer: unknown

beforeEach(() => {
  requests = []
  bodies = []
  answer = {}
  client.setConfig({
    baseUrl: 'http://server',
    // The cast relies on the client passing a finished `Request`, not a URL with options.
    fetch: async (input) => {
      const request = input as Request
      const { pathname, searchParams } = new URL(request.url)
      // The query is written as JSON in the order it was sent, so expected parameters must be
      // listed in that order too. A repeated parameter would keep only its last value.
      requests.push(`${request.method} ${pathname} ${JSON.stringify(Object.fromEntries(searchParams))}`)
      const text = await request.text()
      // A request without a body still adds an entry, which keeps `bodies` in step with
      // `requests`.
      bodies.push(text ? JSON.parse(text) : undefined)
      return answer === undefined ? new Response(null, { status: 204 }) : Response.json(answer)
    },
  })
})

const sent = () => bodies.at(-1)

describe('sessions', () => {
  it('asks for the sessions that lists show, 50 at a time', async () => {
    // Blanks around the bot id and the cursor are cut off, and a blank `workdirId` is not sent at
    // all.
    await api.fetchSessions(' b ', { workdirId: ' ', cursor: ' next ' })
    await api.fetchSessions('b', { types: [' subagent ', ''], parentSessionId: 'p', limit: 5 })
    const usual = { types: 'chat,discuss,acp_agent,schedule', hide_schedule_runs: 'true', limit: '50' }
    // Types that are given replace the usual four, and the blank one among them is dropped.
    const ofParent = { types: 'subagent', parent_session_id: 'p', hide_schedule_runs: 'true', limit: '5' }
    expect(requests).toEqual([
      `GET /bots/b/sessions ${JSON.stringify({ ...usual, cursor: 'next' })}`,
      `GET /bots/b/sessions ${JSON.stringify(ofParent)}`,
    ])
  })

  it('ends the list at a blank cursor', async () => {
    // This answer also lacks `items`, which is read as an empty list. The blank cursor becomes
    // null.
    answer = { next_cursor: '  ' }
    expect(await api.fetchSessions('b')).toEqual({ items: [], nextCursor: null })
  })

  it('creates a session without the fields that say nothing', async () => {
    // Blank text is left out, but an empty `runtimeMetadata` object is still sent. The title and
    // the channel type are filled in without being given.
    await api.createSession('b', { workdirId: ' ', botAgentId: ' a ', runtimeMetadata: {} })
    expect(sent()).toEqual({ title: '', bot_agent_id: 'a', channel_type: 'local', runtime_metadata: {} })
  })
})

it('asks nothing without a bot', async () => {
  // The two list reads resolve with an empty list for a blank bot id, whereas the calls below
  // reject and name the missing id.
  expect(await api.fetchSessions(' ')).toEqual({ items: [], nextCursor: null })
  expect(await api.fetchSafeSkillCatalog(' ')).toEqual([])
  const { signal } = new AbortController()
  await expect(api.createSession(' ', {})).rejects.toThrow('bot id is required')
  await expect(api.forkSessionFromTurn('b', ' ', 't')).rejects.toThrow('session id is required')
  await expect(api.forkSessionFromTurn('b', 's', '')).rejects.toThrow('turn id is required')
  await expect(api.executeQuickAction('b', ' ')).rejects.toThrow('action id is required')
  await expect(api.streamBotSessionsActivityEvents('', signal, () => {})).rejects.toThrow(
    'bot id is required',
  )
  await expect(fetchMessagesUI('b', ' ')).rejects.toThrow('session id is required')
  // Shows that each check comes before the network: not one of the calls above reached `fetch`.
  expect(requests).toEqual([])
})

describe('history', () => {
  it('writes every time in one form', async () => {
    // The first time is moved to UTC and cut to milliseconds: 09:08:07.123456 at +02:00 becomes
    // 07:08:07.123Z. The second gains `.000`, and an item without a time stays without one.
    answer = {
      items: [{ timestamp: '2024-05-06T09:08:07.123456+02:00' }, { timestamp: '2024-05-06T07:08:07Z' }, {}],
    }
    const times = ['2024-05-06T07:08:07.123Z', '2024-05-06T07:08:07.000Z', undefined]
    expect((await fetchMessagesUI('b', 's')).map((turn) => turn.timestamp)).toEqual(times)
    expect((await locateMessageUI('b', 's', 'm')).items.map((turn) => turn.timestamp)).toEqual(times)
  })

  it('never takes an answer without a body for an empty history', async () => {
    answer = undefined
    await expect(fetchMessagesUI('b', 's')).rejects.toThrow('messages response body is required')
    await expect(locateMessageUI('b', 's', 'm')).rejects.toThrow('located message response body is required')
    // Here a body did arrive, so `items: null` counts as an empty history and not as a failure.
    answer = { items: null }
    expect(await fetchMessagesUI('b', 's')).toEqual([])
  })
})

describe('quick actions', () => {
  // Each row pairs the options with the fields expected beside `action_id`. Permission to activate
  // skills is sent only when it is false, and blank texts are left out, so the first row adds
  // nothing.
  it.each([
    [{ skillActivationAllowed: true, modeId: '  ', sessionId: ' ' }, {}],
    [{ skillActivationAllowed: false }, { params: { skill_activation_allowed: false } }],
    [
      { modeId: ' plan ', composerScope: ' b:v ' },
      { params: { mode_id: 'plan' }, composer_scope: 'b:v' },
    ],
  ])('sends of %j what counts', async (options, fields) => {
    // Blanks around the type do not make the answer invalid, and it is returned with them still in
    // place.
    answer = { type: ' command_result ' }
    expect(await api.executeQuickAction('b', ' help ', options)).toEqual(answer)
    expect(sent()).toEqual({ action_id: 'help', ...fields })
  })

  // Covers an object of another type, a bare string that merely equals the right type, and a
  // response without a body.
  it.each([{ type: 'error' }, 'command_result', undefined])('takes %j for no outcome', async (body) => {
    answer = body
    await expect(api.executeQuickAction('b', 'help')).rejects.toThrow('invalid quick action response')
  })
})

it('lists only skills that have a name, without blank details', async () => {
  const tides = { name: ' tides ', display_name: ' Tides ', description: ' ' }
  // The entry with a blank name is dropped, while two entries with the same name are both kept, in
  // order.
  answer = { skills: [{ name: ' ' }, tides, { name: 'tides', source_kind: 'bot' }] }
  expect(await api.fetchSafeSkillCatalog('b')).toEqual([
    { name: 'tides', display_name: 'Tides' },
    { name: 'tides', source_kind: 'bot' },
  ])
})

it('controls the runtime of an agent', async () => {
  await api.ensureACPRuntime(' b ', ' s ')
  await api.setACPRuntimeModel('b', 's', ' m ')
  await api.setACPRuntimeMode('b', 's', 'plan mode')
  await api.setACPRuntimeReasoning('b', 's', ' high ')
  // The empty `modelId` must not appear in the query.
  await api.fetchACPAgentOptions('b', { agentId: ' a ', projectPath: '/data', modelId: '' })
  expect(requests).toEqual([
    'POST /bots/b/sessions/s/acp-runtime {}',
    'PATCH /bots/b/sessions/s/acp-runtime/model {}',
    'PATCH /bots/b/sessions/s/acp-runtime/mode {}',
    'PATCH /bots/b/sessions/s/acp-runtime/reasoning {}',
    'GET /bots/b/acp-options {"acp_agent_id":"a","project_path":"/data"}',
  ])
  // In the order of the requests: the first and last calls send no body, and the three changes
  // send one trimmed field each.
  expect(bodies).toEqual([
    undefined,
    { model_id: 'm' },
    { mode_id: 'plan mode' },
    { reasoning_effort: 'high' },
    undefined,
  ])
})
