// @vitest-environment node
import { client } from '@tavro/sdk'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { openChat } from '@dev/server/chat/testing'
import { startTestServer } from '@dev/server/testing'
import { openSession } from '@dev/server/world/accounts'
import { botIds } from '@dev/server/world/bots'
import { setupApiClient } from '@/lib/api-client'
import { parseTavroError } from '@/lib/api-error'
import type { SessionActivityEvent, SessionSummary } from '@/store/chat/types'
import * as api from './useChat.chat-api'
import { fetchMessagesUI, locateMessageUI } from './useChat.message-api'
import { archiveWorkdir, createWorkdir, fetchWorkdirs, renameWorkdir } from './useWorkdirs'

// The real store needs the browser's storage.
vi.mock('@/store/user', () => ({ useUserStore: () => ({ userInfo: { id: '' } }) }))

/**
 * The bot for the tests that need no particular history; the one about reading backwards uses
 * `botIds.mira`.
 */
const BOT = botIds.atlas
/**
 * One server serves all tests of the file, and its data is reset between them.
 */
let server: Awaited<ReturnType<typeof startTestServer>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())
// The reseed comes first, so that the user, the team and the login below are taken from the world
// that the test will work on. What one test makes or deletes is gone before the next.
beforeEach(async () => {
  await server.control({ do: 'reseed' })
  const { user, teamId } = server.as('elena')
  // The functions under test use the SDK's shared client, so it is pointed at the test server here
  // instead of being passed to them.
  setupApiClient({
    baseUrl: `${server.url}/api/tavro`,
    // The errors of Node's own `fetch` are no instances of the `TypeError` in here.
    fetch: (...request) => fetch(...request).catch(() => Promise.reject(new TypeError('No answer'))),
  })
  // The headers stand in for a browser's login: the cookie names the user's session, and the team
  // is the one that belongs to that user.
  client.setConfig({
    headers: { Cookie: `tavro_session=${openSession(server.state, user.id)}`, 'X-Team-ID': teamId },
  })
})

/**
 * Turns either outcome into a value to compare. A call that wrongly succeeds gives "no failure",
 * which shows up in the mismatch instead of passing silently.
 */
const codeOf = (call: Promise<unknown>) =>
  call.then(
    () => 'no failure',
    (failure: unknown) => parseTavroError(failure)?.code,
  )

it('makes, finds, renames, forks and deletes a session', async () => {
  // The blanks around the bot id, and around the session id further down, check that ids are
  // trimmed before they become part of a path.
  const { id } = await api.createSession(` ${BOT} `, { title: 'Berths', metadata: { from: 'test' } })
  await api.updateSessionTitle(BOT, id, 'Berths of the Aurora')
  expect(await api.fetchSession(BOT, ` ${id} `)).toMatchObject({
    title: 'Berths of the Aurora',
    channel_type: 'local',
    metadata: { from: 'test' },
  })

  // The new session has no reply to fork from, so the source has to be another one. It also has to
  // be a session with an assistant's turn, as the next line takes the last of those.
  const [source] = (await api.fetchSessions(BOT)).items.filter((session) => session.id !== id)
  const reply = (await fetchMessagesUI(BOT, source!.id)).findLast(({ role }) => role === 'assistant')!
  const fork = await api.forkSessionFromTurn(BOT, source!.id, reply.turn_id!, { title: 'Another way' })
  expect(fork).toMatchObject({ title: 'Another way', metadata: { forked_from: { session_id: source!.id } } })

  await api.deleteSession(BOT, id)
  // Reading the session again shows that it is gone on the server; `deleteSession` itself reports
  // nothing.
  expect(await codeOf(api.fetchSession(BOT, id))).toBe('session.not_found')
})

it('reads every session once, page by page', async () => {
  // One page of the default size serves as the full list to compare with, which holds while the
  // seed has no more than 50 sessions.
  const all = (await api.fetchSessions(BOT)).items
  const read: SessionSummary[] = []
  let cursor: string | null = null
  do {
    const page = await api.fetchSessions(BOT, { limit: 2, cursor })
    read.push(...page.items)
    cursor = page.nextCursor
  } while (cursor)
  // With more than two sessions and a limit of 2, the loop must have followed a cursor at least
  // once. The comparison after it then covers order, gaps and repeats across the pages.
  expect(all.length).toBeGreaterThan(2)
  expect(read).toEqual(all)
})

it('saves a model choice against the revision that it read', async () => {
  const { id, model_preference_revision: revision = '' } = await api.createSession(BOT, {})
  const saved = await api.updateSessionModelPreference(BOT, id, 'model-a', 'high', revision)
  expect(saved).toMatchObject({ preferred_chat_model_id: 'model-a', preferred_reasoning_effort: 'high' })
  // The first save moved the session on to another revision, so the same `revision` is now out of
  // date and `model-b` is refused.
  expect(await codeOf(api.updateSessionModelPreference(BOT, id, 'model-b', 'low', revision))).toBe(
    'session.model_preference_conflict',
  )
  // Shows two things: the refused choice left no trace, and the last saved choice is what the bot
  // offers to a new session.
  expect(await api.fetchModelPreferenceSeed(BOT)).toEqual({ model_id: 'model-a', reasoning_effort: 'high' })
})

it('queues an input once, however often it is sent, and moves it about', async () => {
  const chat = await openChat(server.as('elena'), BOT)
  const { session_id } = await chat.say('silence')
  // A queue absent from the answer gives undefined, which differs from `[]` in the comparisons
  // below.
  const texts = async (name: 'steer' | 'follow_up') =>
    (await api.fetchSessionQueues(BOT, session_id))[name]?.map(api.queueItemText)

  const first = await api.enqueueFollowUpQueue(BOT, session_id, 'first', 'call')
  // The same invocation id as before, so no second item appears: the reordered list further down
  // has two entries, not three. `second` is sent without an id and gets a random one.
  await api.enqueueFollowUpQueue(BOT, session_id, 'first', 'call')
  const second = await api.enqueueFollowUpQueue(BOT, session_id, 'second')
  await api.updateFollowUpQueueItem(BOT, session_id, first.item_id, 'first, mended')
  // The empty id means the end, so `first` moves from before `second` to after it.
  const reordered = await api.reorderFollowUpQueue(BOT, session_id, first.item_id, '')
  expect(reordered.map(api.queueItemText)).toEqual(['second', 'first, mended'])

  // The steer queue goes from `second` to `second`, `third`, and then to `third`, `second`. The
  // promoted item is addressed by its old id throughout.
  await api.promoteFollowUpQueueItemToSteer(BOT, session_id, second.item_id)
  const third = await api.enqueueSteerQueue(BOT, session_id, 'third')
  await api.reorderSteerQueue(BOT, session_id, third.item_id, second.item_id)
  await api.updateSteerQueueItem(BOT, session_id, third.item_id, 'third, mended')
  expect(await texts('steer')).toEqual(['third, mended', 'second'])
  await api.deleteSteerQueueItem(BOT, session_id, second.item_id)
  await api.deleteFollowUpQueueItem(BOT, session_id, first.item_id)
  expect([await texts('steer'), await texts('follow_up')]).toEqual([['third, mended'], []])
  chat.close()
})

it('reads a history backwards, and the surroundings of a message', async () => {
  const { items: sessions } = await api.fetchSessions(botIds.mira)
  const { id } = sessions.find((session) => session.channel_type === 'telegram')!
  const newest = await fetchMessagesUI(botIds.mira, id, { limit: 2 })
  // Turns come oldest first, so the first of the newest page is the point to read back from. It
  // isn't itself part of the older page, or the joined list would hold it twice.
  const older = await fetchMessagesUI(botIds.mira, id, { limit: 2, beforeMessageId: String(newest[0]!.id) })
  expect([...older, ...newest]).toEqual((await fetchMessagesUI(botIds.mira, id)).slice(-4))

  const located = await locateMessageUI(botIds.mira, id, '4103', 1, 1)
  expect(located.items.map((turn) => turn.external_message_id)).toContain('4103')
  // One turn before, the message and one after make three, with the target in the middle at index
  // 1.
  expect(located.items).toHaveLength(3)
  expect(located.target_id).toBe(located.items[1]!.id)
})

it('runs quick actions and lists the skills of a chat', async () => {
  const [skill] = await api.fetchSafeSkillCatalog(BOT)
  expect(skill).toMatchObject({ name: 'release-notes', state: 'enabled' })
  // With `true` the restriction is left out of the request; with `false` it is sent, and the
  // server answers with a `command_error`. That arrives as a value, not as a rejection.
  const listSkills = (skillActivationAllowed: boolean) =>
    api.executeQuickAction(BOT, 'skill.list', { invocationId: 'call', skillActivationAllowed })
  expect(await listSkills(true)).toMatchObject({ type: 'command_result', invocation_id: 'call' })
  expect(await listSkills(false)).toMatchObject({ type: 'command_error' })
})

it('keeps working folders, also archived ones', async () => {
  const before = await fetchWorkdirs(BOT)
  const { id } = await createWorkdir(BOT, { name: 'Plans', path: '.', workspaceTargetId: ' ' })
  await renameWorkdir(BOT, id, 'Berth plans')
  expect(await fetchWorkdirs(BOT)).toContainEqual(expect.objectContaining({ id, name: 'Berth plans' }))
  await archiveWorkdir(BOT, id)
  // An archived folder leaves the normal list, which is then the same as at the start. Only the
  // call with `true` still finds it.
  expect(await fetchWorkdirs(BOT)).toEqual(before)
  expect((await fetchWorkdirs(BOT, true)).map((workdir) => workdir.id)).toContain(id)
})

it('finds a folder that was made although the answer was lost', async () => {
  const before = await fetchWorkdirs(BOT)
  // Lets the server make the folder and then drops its answer, so the client sees a failed call
  // although the work is done.
  await server.control({ do: 'fail', call: 'POST */workdirs', drop: 'after' })
  const made = await createWorkdir(BOT, { name: 'Plans', path: '/data' }, before)
  // Exactly one folder more than before: it was neither reported as a failure nor made a second
  // time.
  expect(await fetchWorkdirs(BOT)).toEqual([...before, made])
})

/**
 * Serves both for pushing events and for picking out the stream's calls, so the two can't drift
 * apart.
 */
const activityPath = `/api/tavro/bots/${BOT}/sessions/events`
const push = (event: object) => server.control({ do: 'push', path: activityPath, event })

it('hears what happens to the sessions until it is told to stop', async () => {
  const { id } = await api.createSession(BOT, {})
  const events: SessionActivityEvent[] = []
  const stop = new AbortController()
  const ended = api.streamBotSessionsActivityEvents(BOT, stop.signal, (event) => events.push(event))
  // Waits for the first event before pushing, since only then is the stream known to be open.
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toEqual(['activity_ready']))
  await push({ session_id: 'without a type' })
  await push({ type: ' ' })
  await api.updateSessionTitle(BOT, id, 'Tides')
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ session_id: id, title: 'Tides' }))
  // The two events without a usable type were pushed before the rename. As the rename has arrived,
  // they would be here too if they had been let through.
  expect(events.every(({ type }) => type.trim())).toBe(true)
  stop.abort()
  // Checks that stopping resolves the promise; an abort that came out as an error would fail the
  // test here.
  await ended
})

it('tries the activity stream once, and closes it when its listener fails', async () => {
  const listen = (onEvent: () => void) =>
    api.streamBotSessionsActivityEvents(BOT, new AbortController().signal, onEvent)
  await server.control({ do: 'fail', call: `GET ${activityPath}`, status: 500 })
  const onEvent = vi.fn<() => void>()
  // A refused stream resolves without an event. The count below shows that no second attempt was
  // made behind the caller's back.
  await listen(onEvent)
  expect(onEvent).not.toHaveBeenCalled()
  expect((await server.control({ do: 'calls', call: `GET ${activityPath}` })).calls).toHaveLength(1)

  const failing = listen(() => {
    throw new Error('from the listener')
  })
  await expect(failing).rejects.toThrow('from the listener')
  // The signal of `listen` is never aborted, so only the function itself can have closed the
  // stream. The server may notice the close a little later, hence the repeated push until it
  // reaches no connection.
  await vi.waitFor(async () => expect(await push({ type: 'ping' })).toEqual({ connections: 0 }))
})
