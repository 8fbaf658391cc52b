// @vitest-environment node
import { createWorld, type World } from '@dev/virtual-world'
import { beforeEach, describe, expect, it } from 'vitest'
import { activeRun } from '@dev/server/chat/run'
import { botIds } from '@dev/server/world/bots'
import type { ToolCallBlock } from '../types'
import { type ChatWindow, openWindow } from '@dev/virtual-world/window'

let world: World
let window: ChatWindow
/**
 * Timers and delayed frames move with the world's clock, so a test waits for an effect by
 * advancing it, not by waiting in real time.
 */
const pass = (ms: number) => world.clock.advance(ms)

/** Opens a chat whose reply waits for the user. */
async function waitFor(prompt: string) {
  // Each call builds a new world, so a rewrite, a held-back frame or an error from one test can't
  // reach the next.
  world = await createWorld()
  window = openWindow(world.network, botIds.atlas)
  await pass(1000)
  window.show('atlas-short')
  await pass(1000)
  const { target } = window
  // Not awaited, because the reply stops at a request that a later step answers, and the clock
  // must be advanced below in the meantime.
  void window.chat.sendMessage(prompt, undefined, { target })
  await pass(20_000)
}

/**
 * Read afresh on every call, so the same expression before and after a step compares two states of
 * the transcript.
 */
const tools = (): ToolCallBlock[] =>
  window.chat
    .chatView(window.target)
    .transcript.messages.flatMap((turn) =>
      turn.role === 'assistant' ? turn.messages.filter((block) => block.type === 'tool') : [],
    )
/**
 * The empty array makes flatMap drop the tool calls that ask for no approval.
 */
const approvals = () => tools().flatMap(({ approval }) => approval ?? [])
const questions = () => tools().flatMap(({ userInput }) => userInput ?? [])
const isReplying = () => window.chat.isChatViewStreaming(window.target)

/** The next control frame is answered like this, instead of what the server says. */
function answerWith(change: object) {
  world.network.rewrite = (frame) => {
    if (!frame.includes('"control_ack"')) return frame
    // The change is spread last and wins, while the other fields, such as control_id, stay as the
    // server sent them. That way handleControlAck can still find the decision.
    return JSON.stringify({ ...JSON.parse(frame), ...change })
  }
}

describe('an approval', () => {
  beforeEach(() => waitFor('approval'))
  const approve = (approval = approvals()[0]!) =>
    window.chat.respondToolApproval(approval, 'approve', window.target)

  it('is given once, shows at once, and lets the reply go on', async () => {
    const [waiting] = approvals()
    expect(waiting?.status).toBe('pending')
    // The second call hands in the approval read before the first answer. Even if that copy still
    // says pending, isPending finds the same type and decision_id under way and refuses it.
    expect([approve(), approve(waiting)]).toEqual([true, false])
    expect(approvals()).toMatchObject([{ status: 'approved', can_approve: false }])
    await pass(20_000)
    expect(approvals()).toMatchObject([{ status: 'approved' }])
    expect(isReplying()).toBe(false)
  })

  it('stays given while the run still calls it open', async () => {
    world.network.rewrite = (frame) =>
      frame.replaceAll('"status":"approved","can_approve":false', '"status":"pending","can_approve":true')
    approve()
    await pass(100)
    // The new connection brings the run's state with the request still pending. An applied
    // decision is kept until the run shows it, so observeRun marks it as approved again.
    world.network.cutLines()
    await pass(1500)
    expect(approvals()).toMatchObject([{ status: 'approved' }])
  })

  it('waits again when it was lost on its way', async () => {
    world.network.killLines()
    approve()
    void window.chat.selectBot(botIds.mira)
    await pass(12_000)
    void window.chat.selectBot(botIds.atlas)
    await pass(3000)
    expect(approvals()).toMatchObject([{ status: 'pending', can_approve: true }])
    // True only if the lost decision was also forgotten, since one still held would make isPending
    // refuse the second try.
    expect(approve()).toBe(true)
  })

  it('that comes too late says so', async () => {
    const [waiting] = approvals()
    // The run's updates come 2000 ms late, but the checks are made 1300 ms after the stop. So the
    // expired mark must come from the acknowledgement, not from the run.
    world.network.holdBack = (frame) => (frame.includes('"runtime_delta"') ? 2000 : 0)
    activeRun(world.network.state, 'atlas-short')!.stop()
    await pass(300)
    approve(waiting)
    await pass(1000)
    expect(approvals()).toMatchObject([{ status: 'expired' }])
    expect(window.errors).toEqual(['errors.tool_approval.expired'])
  })

  it('that comes after the run has shown another one says so, too', async () => {
    // Here the order is reversed: the run shows the rejection first, which ends the pending
    // decision. The late acknowledgement finds none, yet its code must still produce the error.
    world.network.holdBack = (frame) => (frame.includes('"control_ack"') ? 2000 : 0)
    // No time passes before the approval below, so the window still shows the request as pending
    // and lets the answer out.
    activeRun(world.network.state, 'atlas-short')!.decide(approvals()[0]!.approval_id!, { kind: 'rejected' })
    approve()
    await pass(1000)
    expect(approvals()).toMatchObject([{ status: 'rejected' }])
    await pass(2000)
    expect(window.errors).toEqual(['errors.tool_approval.expired'])
  })
})

describe('a chat that waits is reported as answered', () => {
  const answeredAfter = async (step: () => unknown) => {
    window.answered.length = 0
    step()
    await pass(1000)
    return window.answered.length > 0
  }
  const run = () => activeRun(world.network.state, 'atlas-short')!
  const approve = (index: number) =>
    window.chat.respondToolApproval(approvals()[index]!, 'approve', window.target)

  it('by the last of its answers', async () => {
    await waitFor('approval edit')
    expect(await answeredAfter(() => approve(0))).toBe(false)
    // The first approval stays in the list once given, so index 1 is still the second. Only now
    // does no open request remain without an answer.
    expect(await answeredAfter(() => approve(1))).toBe(true)
  })

  // The steps are functions because this table is built while tests are collected, before waitFor
  // has made a world.
  it.each([
    ['somebody else answers', () => run().decide(approvals()[0]!.approval_id!, { kind: 'approved' })],
    ['the run is stopped', () => run().stop()],
  ])('when %s', async (_case, step) => {
    await waitFor('approval')
    // A step that does nothing shows that waiting alone reports nothing, so the report below is
    // due to the real step.
    expect(await answeredAfter(() => {})).toBe(false)
    expect(await answeredAfter(step)).toBe(true)
  })

  it('only once the answer has left the window', async () => {
    await waitFor('approval')
    // With the server down, the cut line can't come back by itself and the answer has to wait in
    // the window.
    world.network.isServerUp = false
    world.network.cutLines()
    await pass(10)
    expect(await answeredAfter(() => approve(0))).toBe(false)
    world.network.isServerUp = true
    expect(await answeredAfter(() => window.chat.reconnectNow())).toBe(true)
  })
})

describe('a question', () => {
  beforeEach(() => waitFor('question short'))

  function answer() {
    const [asked] = questions()
    const [question] = asked!.questions!
    const option = question!.options?.[0]
    // Takes the first option if the question offers any, and free text otherwise.
    const given = option ? { option_ids: [option.id] } : { text: 'yes' }
    window.chat.respondUserInput(
      asked!,
      { answers: [{ question_id: question!.id, ...given } as never] },
      window.target,
    )
  }

  it('shows its answer at once, in words', async () => {
    answer()
    expect(questions()).toMatchObject([{ status: 'submitted', can_respond: false }])
    expect(questions()[0]!.answers).toHaveLength(1)
    await pass(10_000)
    expect(questions()).toMatchObject([{ status: 'submitted' }])
    expect(isReplying()).toBe(false)
  })

  it('can be left open', async () => {
    window.chat.respondUserInput(questions()[0]!, { canceled: true, reason: 'user_canceled' }, window.target)
    expect(questions()).toMatchObject([{ status: 'canceled' }])
    await pass(10_000)
    expect(isReplying()).toBe(false)
  })

  it('is open again, as it was, when the server did not take the answer', async () => {
    // A copy, since marking the answer could change the very objects that are compared later.
    const before = structuredClone(questions())
    // This code is not among those for closed requests, so the answer is rolled back instead of
    // marked as expired.
    answerWith({ applied: false, code: 'http.forbidden' })
    // The server did take the real answer, so its update is held past the check; otherwise it
    // would show the question as submitted.
    world.network.holdBack = (frame) => (frame.includes('"runtime_delta"') ? 5000 : 0)
    answer()
    await pass(1000)
    expect(questions()).toEqual(before)
    expect(window.errors).toEqual(['errors.http.forbidden'])
  })

  it('does not care for an answer to something else', async () => {
    // The control_id still matches, but the run does not, so the refusal must not roll the answer
    // back.
    answerWith({ applied: false, run_id: 'another' })
    world.network.holdBack = (frame) => (frame.includes('"runtime_delta"') ? 5000 : 0)
    answer()
    await pass(1000)
    expect(questions()).toMatchObject([{ status: 'submitted' }])
  })
})
