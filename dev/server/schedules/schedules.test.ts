/*
 * Tests schedules through the HTTP API and the server's control calls, from creation to the logged
 * run and its chat. One server serves the whole suite, and its state is seeded anew before each
 * test. Most steps name a moment through the control call instead of waiting for it; one test
 * drives the real clock with fake timers. Runs end asynchronously, so results are read after
 * polling for their completion.
 */
import type { ScheduleCreation, ScheduleRun } from '@tavro/sdk'
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SECTIONS } from '../backup/sections'
import { startTestServer } from '../testing'
import { agentIds } from '../world/agents'
import { botIds, bots } from '../world/bots'
import { chats, namedChat } from '../world/chats'
import { startScheduleClock } from './clock'
import { schedules, schedulesOf } from './store'

const PATH = '/api/tavro/bots/atlas/schedule'
/** Noon in Berlin, where Atlas's owner lives, before and after the clocks change. */
const [WINTER, SUMMER] = ['2026-03-28T11:00Z', '2026-03-29T10:00Z']

const server = await startTestServer()
afterAll(() => server.close())
beforeEach(async () => {
  await server.control({ do: 'reseed' })
  await server.control({ do: 'pace', factor: 0 })
})
afterEach(() => {
  vi.useRealTimers()
})

const create = (fields: ScheduleCreation = {}, user = 'elena') =>
  server.as(user).call<{ id: string; code?: string }>('POST', PATH, {
    name: 'Noon',
    command: 'hello',
    pattern: '0 12 * * *',
    ...fields,
  })
/**
 * Answers the names of the schedules that the given moment started.
 */
const startedAt = async (at: string) => (await server.control({ do: 'schedule-time', at })).started

async function endedRun(id: string) {
  const newest = async () =>
    (await server.as('elena').call<{ items: ScheduleRun[] }>('GET', `${PATH}/${id}/sessions`)).body.items[0]
  // The list is newest first, so this follows the latest run. It has to end before its status and
  // chat are compared.
  await expect.poll(async () => (await newest())?.completed_at, { timeout: 20_000 }).toBeTruthy()
  const run = (await newest())!
  return { run, chat: chats(server.state).get(run.session_id ?? '') }
}

it("is due in the bot's zone on both sides of a change of the clocks, until its limit", async () => {
  await create({ max_calls: 2 })
  // Berlin is one hour ahead of UTC on 28 March and two from the 29th. So 11:00Z is noon on the
  // first day but 13:00 on the next, when noon is 10:00Z. The last entry is noon again, but the
  // limit of 2 is used up.
  const times = ['2026-03-28T10:00Z', WINTER, '2026-03-29T11:00Z', SUMMER, '2026-03-30T10:00Z']
  const started = []
  for (const at of times) started.push(await startedAt(at))
  expect(started).toEqual([[], ['Noon'], [], ['Noon'], []])
})

it('is started by the clock, once', async () => {
  const { id } = (await create()).body
  // Starts at 11:58:30 in Berlin. Real time is needed for the creation above, so the timers are
  // faked after it.
  vi.useFakeTimers({ now: Date.parse(WINTER) - 90_000, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  const stop = startScheduleClock(server.state)
  // The steps lead to 11:59:59, 12:00:01 and 12:03:01. The run starts at the minute between the
  // first two, and the later ticks add none.
  const runs = [89_000, 2000, 180_000].map((ms) => {
    vi.advanceTimersByTime(ms)
    return schedules(server.state).get(id)?.runs.length
  })
  stop()
  expect(runs).toEqual([0, 1, 1])
})

it.each<[ScheduleCreation, string, string | undefined]>([
  [{ notify_policy: 'every_run' }, 'ok', 'reply'],
  [{}, 'ok', undefined],
  [{ command: 'Tell me the tide' }, 'ok', 'update'],
  [{ command: 'error runtime_run_failed' }, 'error', 'failed'],
  [{ runtime_type: 'acp_agent', bot_agent_id: agentIds.reviewer, acp_agent_id: 'acp' }, 'ok', undefined],
])('with %o a run ends as %s and notifies as %s', async (fields, status, kind) => {
  const { id } = (await create(fields)).body
  await startedAt(WINTER)
  const { run, chat } = await endedRun(id)
  // Two turns are the prompt and its answer; a failed run has both as well. An undefined kind
  // means that nobody is notified.
  expect([run.status, chat?.attention?.kind, chat?.turns.length]).toEqual([status, kind, 2])
  const recents = await server
    .as('elena')
    .call('GET', '/api/tavro/bots/atlas/sessions?hide_schedule_runs=true')
  expect(JSON.stringify(recents.body)).not.toContain(run.session_id)
})

it('continues a conversation, and logs a run without a session once that is gone', async () => {
  await server.as('elena').call('POST', '/api/tavro/bots/atlas/sessions', { title: 'Log' })
  const log = namedChat(server.state, 'Log')
  const { id } = (await create({ run_target: 'existing_session', target_session_id: log.record.id })).body
  await startedAt(WINTER)
  // The same object, not an equal one: the run went into the existing chat.
  expect((await endedRun(id)).chat).toBe(log)
  chats(server.state).delete(log.record.id)
  await startedAt(SUMMER)
  // The check before the start fails on the missing session, so the log closes without a session
  // id.
  expect((await endedRun(id)).run).toMatchObject({ status: 'error', session_id: '' })
})

it('comes back from a backup once, and without the agent of another bot', async () => {
  const { state } = server
  await create({ runtime_type: 'codex', bot_agent_id: agentIds.codex, max_run_seconds: 600 })
  const section = new Map(SECTIONS).get('schedules')!
  const pico = bots(state).get(botIds.pico)!
  const entries = section.read(state, bots(state).get(botIds.atlas)!)
  // Each entry is restored twice, yet two schedules are expected, not four. Noon keeps its limit
  // of 600 seconds but loses the runtime and agent, which belong to Atlas.
  for (const entry of [...entries, ...entries]) section.restore(state, pico, entry)
  expect(schedulesOf(state, pico).map(({ details, execution }) => [details.name, execution])).toEqual([
    ['Nightly tests', { max_run_seconds: 3600, run_target: 'new_session' }],
    ['Noon', { max_run_seconds: 600, run_target: 'new_session' }],
  ])
})

it.each<[ScheduleCreation, string, string]>([
  [{}, 'tomas', 'http.forbidden'],
  [{ pattern: '0 0 12 * * *' }, 'elena', 'request.field_invalid'],
  [{ model_id: 'unknown' }, 'elena', 'schedule.model_unusable'],
  [{ acp_model_id: 'large' }, 'elena', 'schedule.model_conflict'],
  [{ run_target: 'existing_session' }, 'elena', 'schedule.run_target_conflict'],
])('refuses %o from %s', async (fields, user, code) => {
  expect((await create(fields, user)).body.code).toBe(code)
})
