/*
 * Runs a workspace without any component against a fake server and checks what its state, actions
 * and creation make of the answers. Each workspace test goes through openWorkspace, which queues
 * the answers for the record, loads it once and returns the workspace with the build requests and
 * toast spies. What a test calls next takes the following answers, so their order tells the story
 * of that test. The last two tests need no server: they check the create form and the snapshot
 * rules directly.
 */
import { toast } from '@tavro/ui'
import { describe, expect, it, vi } from 'vitest'
import { setupApiClient } from '@/lib/api-client'
import { createCreateForm } from './create-form'
import { canRollbackSnapshot, listedSnapshots, snapshotDisplayName } from './snapshot-rules'
import { createWorkspace } from './workspace'

vi.mock('@vueuse/core', async (original) => ({
  ...(await original<object>()),
  // Lets the removal poll go round without its 1.5 seconds. It still waits for a timer, so other
  // work gets its turn between two reads.
  promiseTimeout: () => new Promise((resolve) => setTimeout(resolve)),
}))

const COMPLETE = { type: 'complete', container: { container_id: 'new' } }
const OLD = { container_id: 'old', image: 'docker.io/library/debian:12' }
const NEW = { container_id: 'new' }

/** `reads` are the answers to the reads of the record, in turn; the last one repeats. A number is a refusal. */
async function openWorkspace(
  reads: (object | number)[],
  events: object[],
  { cloudRuntime = false, removalStatus = 200 } = {},
) {
  const builds: unknown[] = []
  setupApiClient({
    baseUrl: 'http://server.test',
    async fetch(input, init) {
      const request = new Request(input, init)
      // A deletion is answered with a bare status. How it goes on is told by the queued reads
      // alone.
      if (request.method === 'DELETE') return Response.json({}, { status: removalStatus })
      if (request.method === 'POST') {
        builds.push(await request.json())
        // Each event becomes one message of an event stream, closed by a blank line. The stream
        // ends after the last one, whether or not that was a result.
        const text = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')
        return new Response(text, { headers: { 'Content-Type': 'text/event-stream' } })
      }
      // Metrics and other reads get an empty object and use up nothing, so `reads` counts only
      // reads of the record.
      if (request.method !== 'GET' || !request.url.endsWith('/container')) return Response.json({})
      // With [404, NEW], the first read is refused and each one after it gets NEW. The last answer
      // is never taken out, so further reads cannot run dry.
      const answer = reads.length > 1 ? reads.shift() : reads[0]
      return typeof answer === 'number' ? Response.json({}, { status: answer }) : Response.json(answer)
    },
  })
  const success = vi.spyOn(toast, 'success')
  const failure = vi.spyOn(toast, 'error')
  const workspace = createWorkspace(
    {
      request: { path: { bot_id: 'b' }, headers: {}, throwOnError: true },
      capabilities: { cloudRuntime, snapshotSupported: false, load: async () => {} },
      t: (key) => key,
    },
    () => {},
  )
  // Uses up the first answer. It is therefore the state before the action under test.
  await workspace.state.loadContainerData(false)
  return { ...workspace, builds, success, failure }
}

describe('a creation', () => {
  it.each([
    ['completes', [COMPLETE], NEW, true],
    ['completes, though the record cannot be read', [COMPLETE], 503, true],
    ['ends early, but left a workspace', [{ type: 'creating' }], NEW, true],
    ['ends early without one', [{ type: 'creating' }], 404, false],
    ['ends early, and the record cannot be read', [{ type: 'creating' }], 503, false],
    ['completes, but there is no workspace', [COMPLETE], 404, false],
    ['reports an error', [{ type: 'error', message: 'No image' }], 404, false],
  ])('that %s', async (_name, events, after, isSuccess) => {
    // The 404 is for the opening load, and `after` is what a read finds once the stream has ended.
    // A result in the stream outweighs a 503 but not a 404; without a result, the record decides.
    const { creation, success, failure } = await openWorkspace([404, after], events)
    expect(await creation.handleCreateContainer()).toBe(isSuccess)
    expect(success).toHaveBeenCalledTimes(isSuccess ? 1 : 0)
    expect(failure).toHaveBeenCalledTimes(isSuccess ? 0 : 1)
  })

  it('is looked for after a stream without a result, until its workspace is there', async () => {
    // The first 404 belongs to the opening load. The other two say that nothing is there yet,
    // after the stream and at the first look; the second look finds NEW and closes the question.
    const { creation, state } = await openWorkspace([404, 404, 404, NEW], [{ type: 'creating' }])
    await creation.handleCreateContainer()
    await creation.lookForLateWorkspace()
    expect(creation.isOutcomeOpen.value).toBe(true)
    await creation.lookForLateWorkspace()
    expect([creation.isOutcomeOpen.value, state.container.value]).toEqual([false, NEW])
  })

  it('is not looked for after it reported an error', async () => {
    const { creation } = await openWorkspace([404], [{ type: 'error', message: 'No image' }])
    await creation.handleCreateContainer()
    expect(creation.isOutcomeOpen.value).toBe(false)
  })

  it('is not begun twice', async () => {
    const { creation, builds } = await openWorkspace([404, NEW], [COMPLETE])
    // Both calls start before either has had an answer, so the second must be turned away at once
    // and not after a read.
    await Promise.all([creation.handleCreateContainer(), creation.handleCreateContainer()])
    expect(builds).toHaveLength(1)
  })
})

describe('a recreation', () => {
  const removal = (state: string) => ({ ...OLD, removal: { state, preserve_data: true } })

  it.each([
    [false, true],
    [true, false],
  ])('waits out the removal with no tab open (cloud: %s)', async (isCloud, restoresData) => {
    // In turn: the opening load, a removal under way, a failed read that must not end the wait,
    // the end of the removal, and the new workspace. No tab is counted in viewers, so the running
    // recreation alone keeps the poll alive.
    const reads = [OLD, removal('removing'), 503, 404, NEW]
    const { creation, state, builds } = await openWorkspace(reads, [COMPLETE], { cloudRuntime: isCloud })
    expect(await creation.handleRecreateContainer()).toBe(true)
    expect(builds).toEqual([{ restore_data: restoresData }])
    expect(state.container.value).toEqual(NEW)
  })

  it('builds nothing after a failed removal', async () => {
    // The state 'failed' ends the wait just as a finished removal does, so the recreation has to
    // tell the two apart before it builds.
    const { creation, builds } = await openWorkspace([OLD, removal('failed')], [COMPLETE])
    expect(await creation.handleRecreateContainer()).toBe(false)
    expect(builds).toEqual([])
  })

  it('calls no removal failed that it could not follow to its end, since the sign-in ended', async () => {
    // The 401 stops the poll while the record still says 'removing'. The outcome is unknown, so
    // there is neither a build nor an error message.
    const { creation, builds, failure } = await openWorkspace([OLD, removal('removing'), 401], [COMPLETE])
    await creation.handleRecreateContainer()
    expect(builds).toEqual([])
    expect(failure).not.toHaveBeenCalled()
  })

  it('that fails after the removal leaves a form that takes the data back', async () => {
    const { creation, state, form } = await openWorkspace([OLD, 404], [{ type: 'error', message: 'Full' }])
    expect(await creation.handleRecreateContainer()).toBe(false)
    // The old record stays on screen during a recreation, but must not outlive one that failed
    // after the removal.
    expect(state.container.value).toBeUndefined()
    // The form takes over the old image in its short form: 'docker.io/library/debian:12' becomes
    // 'debian:12'.
    expect(form.toRequest()).toEqual({ restore_data: true, image: 'debian:12' })
  })
})

it.each([false, true])(
  'takes a refused removal for done only if one is under way: %s',
  async (isRemoving) => {
    const removal = isRemoving ? { state: 'removing' } : undefined
    // The server refuses the deletion with 409, and the second answer shows why: either a removal
    // is already running, which is what was wanted, or there is none and the refusal stands.
    const { actions } = await openWorkspace([OLD, { ...OLD, removal }, 404], [], { removalStatus: 409 })
    expect(await actions.handleDeleteContainer(false)).toBe(isRemoving)
  },
)

it.each([true, false])('repeats a failed removal only if nobody has withdrawn it: %s', async (stands) => {
  const failed = { ...OLD, removal: { state: 'failed' } }
  // The second answer is the record at the time of the retry. OLD carries no removal, so the
  // failed one has been withdrawn and nothing may be deleted.
  const { actions, state } = await openWorkspace([failed, stands ? failed : OLD, 404], [])
  await actions.handleRetryRemoval(false)
  expect(state.isRemoving.value).toBe(stands)
})

it('fills in what the bot remembers, but not over a choice', () => {
  const metadata = { workspace: { image: 'alpine', gpu: { devices: ['gpu=0', ' gpu=0 ', 'gpu=1'] } } }
  const form = createCreateForm()
  form.fields.image = 'mine'
  form.prefill(metadata)
  // The typed image wins over 'alpine'. Of the three device names two are left, because ' gpu=0 '
  // is trimmed and then repeats the first.
  expect(form.toRequest()).toMatchObject({ image: 'mine', gpu: { devices: ['gpu=0', 'gpu=1'] } })

  // Switching the GPU off is a choice too, so a second prefill must not bring the devices back.
  form.fields.usesGpu = false
  form.prefill(metadata)
  expect(form.toRequest().gpu).toEqual({ devices: [] })
})

it('lists the managed snapshots, the newest first, and rolls back only to those with a version', () => {
  const listed = listedSnapshots([
    { name: 'older', managed: true, created_at: '2030-01-01T00:00:00Z' },
    { name: 'second', managed: true, version: 2 },
    { name: 'foreign', version: 11 },
    { name: 'newer', managed: true, created_at: '2030-02-01T00:00:00Z' },
    { name: 'tenth', managed: true, version: 10 },
  ])
  // Versions come first and compare as numbers, 10 before 2; those without one follow by date,
  // February before January. 'foreign' has the highest version but is not managed, so it is left
  // out.
  expect(listed.map(snapshotDisplayName)).toEqual(['tenth', 'second', 'newer', 'older'])
  expect(listed.map(canRollbackSnapshot)).toEqual([true, true, false, false])
})
