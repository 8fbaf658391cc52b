// @vitest-environment node
import { createWorld, type World } from '@dev/virtual-world'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { setPace } from '@dev/server/chat/pace'
import { activeRun } from '@dev/server/chat/run'
import { agentIds } from '@dev/server/world/agents'
import { botIds } from '@dev/server/world/bots'
import { chats } from '@dev/server/world/chats'
import { sortByRecency } from '../../chat-list.utils'
import type { OutgoingAttachment, SendMessageOptions, SendMessageResult } from '../types'
import { type ChatWindow, openWindow } from '@dev/virtual-world/window'

/**
 * Made anew for each test. The name hides the browser's own window, and some tests close this one
 * and open another under other conditions.
 */
let world: World
let window: ChatWindow

// The second of virtual time lets the window finish loading before a test acts on it.
beforeEach(async () => {
  world = await createWorld()
  window = openWindow(world.network, botIds.atlas)
  await world.clock.advance(1000)
})

/**
 * Time is virtual: a wait of a minute costs nothing, and what is due within it happens before the
 * promise resolves.
 */
const pass = (ms: number) => world.clock.advance(ms)
/**
 * Reads the server's state and not the window's. A chat that doesn't exist gives an empty list, so
 * a deleted one looks like an empty one here.
 */
const stored = (sessionId = 'atlas-short') => chats(world.network.state).get(sessionId)?.turns ?? []
/**
 * Spans all chats of the server, which lets a test prove that a text was stored once, or nowhere.
 * Turns without a text are dropped.
 */
const storedTexts = () =>
  [...chats(world.network.state).values()].flatMap(({ turns }) => turns.flatMap(({ text }) => text ?? []))

/** What the tab with the focus shows, a line for each turn. */
const shown = () =>
  window.chat.chatView(window.target).transcript.visibleMessages.value.map((turn) => {
    if (turn.role === 'user') return turn.text
    if (turn.role === 'system') return turn.kind
    // A block without content shows its type instead. A reply with no blocks yet comes out as ">
    // ", which is how the tests see a message that still waits for its answer.
    return `> ${turn.messages.map((block) => ('content' in block && block.content) || block.type).join(' ')}`
  })

/**
 * What "atlas-short" holds at the start: one question and its reply. Expected lists are built on
 * it, and slice(2) skips it.
 */
const FIRST = ['question 1', '> answer 1']

async function openChat(sessionId = 'atlas-short') {
  window.show(sessionId)
  await pass(1000)
}

/**
 * Doesn't wait: result stays undefined until the send settles, so a test can look at the time
 * between. The text steers the server: "silence" starts a run that says nothing, "ignore" gets no
 * answer, " refuse " is refused, "fail early" fails within the reply, and a plain text like
 * "hello" is echoed.
 */
function send(text: string, options: SendMessageOptions = {}, attachments?: OutgoingAttachment[]) {
  const { target } = window
  const sent: { result?: SendMessageResult } = {}
  // The spread of options comes after target and scope, so a test can aim at another chat or view
  // while the rest stays as it is.
  const composerScope = `${target.botId}:${target.viewId}`
  void window.chat
    .sendMessage(text, attachments, { target, composerScope, ...options })
    .then((result) => (sent.result = result))
  return sent
}

/** The text that waits for the composer of the first tab. */
const givenBack = () =>
  [null, 'atlas-short', window.target.sessionId]
    .flatMap((sessionId) =>
      window.chat.returnedInputsFor(
        { botId: botIds.atlas, sessionId, viewId: 'left' },
        `${botIds.atlas}:left`,
      ),
    )
    .at(0)?.restoreInput

/**
 * Goes to the server directly, past the window's own sending. The text doubles as the invocation
 * id, so two entries in one test need different texts.
 */
const queue = (text: string) =>
  world.network.request('POST', `/bots/${botIds.atlas}/sessions/${window.target.sessionId}/follow-up-queue`, {
    invocation_id: text,
    text,
  })

const restart = () => world.network.restartServer()

describe('the first message of a new chat', () => {
  it.each(['session_created', 'run_accepted'])(
    'shows at once, and is a chat when both answers are there, "%s" last',
    async (last) => {
      // The number is the delay of a frame in milliseconds. One of the two answers arrives at once
      // and the other after 3000, so the check at 2000 falls between them and the one at 4000
      // after both.
      world.network.holdBack = (frame) => (frame.includes(`"${last}"`) ? 3000 : 0)
      const sent = send('Which berths are free?\nAnd when?')
      await pass(2000)
      // With one answer missing the message is on screen with an empty reply, but the tab still
      // counts as a new chat.
      expect([shown(), window.target.sessionId]).toEqual([['Which berths are free?\nAnd when?', '> '], null])
      expect(window.chat.isChatViewStreaming(window.target)).toBe(true)
      await pass(2000)
      const { sessionId } = window.target
      expect(window.selection.sessionId.value).toBe(sessionId)
      // The title is the first line of the text; "And when?" is left out.
      expect(window.chat.knownSessionSummary(sessionId)?.title).toBe('Which berths are free?')
      await pass(5000)
      expect(shown()).toEqual(['Which berths are free?\nAnd when?', '> Which berths are free?\nAnd when?'])
      expect(sent.result).toEqual({ ok: true, messageSent: true })
    },
  )

  describe('with an external agent', () => {
    // Counted on the server before and after, since the window alone couldn't show a chat that was
    // made twice.
    const agentChats = () =>
      [...chats(world.network.state).values()].filter(({ record }) => record.bot_agent_id === agentIds.codex)
    const stage = () => {
      // The choice belongs to the tab's new chat and has to be made before the send, which reads
      // it as the pending agent.
      window.chat.chooseAgent({ agentId: 'codex', botAgentId: agentIds.codex }, window.target)
    }
    beforeEach(stage)

    it('is shown at once, and is the only one until its chat is made', async () => {
      const before = agentChats().length
      const sent = send('one')
      // Sent in the same tick, before the first message has a chat that the second could join. If
      // it went out as well, a second chat would be made.
      expect(send('two').result).toBeUndefined()
      await pass(0)
      expect([shown(), window.target.sessionId]).toEqual([['one', '> '], null])
      expect(givenBack()).toBe('two')
      await pass(20_000)
      expect(sent.result?.ok).toBe(true)
      expect(stored(window.target.sessionId!).flatMap(({ text }) => text ?? [])).toEqual(['one'])
      expect(agentChats()).toHaveLength(before + 1)
    })

    it('comes back when it is stopped before its chat is made, and can be sent again at once', async () => {
      const before = agentChats().length
      const sent = send('one')
      await pass(0)
      // Falls into the time in which the agent's chat is still being made, when there is no
      // session id to send a stop to.
      window.chat.abort(window.target, { awaitOutcome: true })
      await pass(0)
      expect(sent.result).toMatchObject({ stage: 'startup', error: '', restoreInput: 'one' })
      const [returned] = window.chat.returnedInputsFor(window.target, `${botIds.atlas}:left`)
      expect([shown(), returned]).toMatchObject([
        [],
        { restoreInput: 'one', restoreAgent: { agentId: 'codex' } },
      ])
      const again = send('one, again')
      await pass(20_000)
      expect(again.result?.ok).toBe(true)
      // Two sends but one more chat: the stopped one leaves none behind on the server.
      expect(agentChats()).toHaveLength(before + 1)
      expect(stored(window.target.sessionId!)[0]?.text).toBe('one, again')
    })
  })

  it('leaves people where they have gone meanwhile', async () => {
    send('hello')
    // Opens another chat before the new one is known. The answer may add the new chat to the list,
    // but must not pull the selection over to it.
    await openChat()
    await pass(5000)
    expect(window.selection.sessionId.value).toBe('atlas-short')
    expect(window.chat.sessions.value[0]?.title).toBe('hello')
  })

  it('comes back when the connection breaks before its chat is known, and is not sent again', async () => {
    // The server has the message and has made the chat, but the line is cut at 500 ms, while the
    // news of it is held back until 3000. The window can't tell whether the message arrived.
    world.network.holdBack = (frame) => (frame.includes('"session_created"') ? 3000 : 0)
    const sent = send('hello')
    await pass(500)
    world.network.cutLines()
    await pass(60_000)
    expect(sent.result).toMatchObject({ stage: 'startup', error: 'chat.sendOutcomeUnknown' })
    // It stays for the bot itself, also where an agent answers new chats by default.
    const [returned] = window.chat.returnedInputsFor(window.target, `${botIds.atlas}:left`)
    expect(returned).toMatchObject({ restoreInput: 'hello', restoreAgent: null })
    // Exactly one copy after a minute of reconnecting: sending again without knowing the chat
    // would have made a second.
    expect(storedTexts().filter((text) => text === 'hello')).toHaveLength(1)
  })

  it('that never reached the server is not sent once its person has it back', async () => {
    const sent = send('hello')
    // No time passes between the send and the cut, so the frame is lost on its way. To the window
    // this looks the same as a lost answer, hence the same error.
    world.network.cutLines()
    await pass(30_000)
    expect(sent.result?.error).toBe('chat.sendOutcomeUnknown')
    expect(storedTexts()).not.toContain('hello')
  })

  it('names its chat when it has to go out again, instead of making another', async () => {
    // Here the chat is announced and only the acceptance of the run is late. The window knows the
    // session id when the line is cut, which makes it possible to send again.
    world.network.holdBack = (frame) => (frame.includes('"run_accepted"') ? 3000 : 0)
    const frames: string[] = []
    world.network.trace = (frame) => frame.includes('"type":"message"') && frames.push(frame)
    const sent = send('hello')
    await pass(500)
    world.network.cutLines()
    world.network.holdBack = () => 0
    await pass(10_000)
    expect(sent.result?.ok).toBe(true)
    expect(storedTexts().filter((text) => text === 'hello')).toHaveLength(1)
    const { sessionId } = window.target
    // The first frame has no session id, since there was no chat yet. The second names the chat,
    // so the server can recognise the message instead of making another.
    expect(frames.map((frame) => frame.includes(sessionId!))).toEqual([false, true])
  })

  it('arrives although the window was still being opened', async () => {
    window.close()
    // With a second for each answer, the window is still loading when the message is sent after
    // 600 ms.
    world.network.weather = { latencyMs: 1000, failsOneIn: Infinity, garblesOneIn: Infinity }
    window = openWindow(world.network, botIds.atlas)
    await pass(600)
    const sent = send('hello')
    await pass(60_000)
    expect(sent.result).toEqual({ ok: true, messageSent: true })
  })

  it('leaves the next new chat alone when the server repeats itself', async () => {
    let created = {}
    world.network.trace = (frame) => {
      // A traced line has three characters before its JSON, which slice(3) takes off.
      if (frame.includes('"session_created"')) created = JSON.parse(frame.slice(3)) as object
    }
    send('silence')
    await pass(1000)
    window.show(null)
    await pass(100)
    // The same announcement again, now that the tab shows another new chat. It must not bind this
    // one to the old session.
    world.network.say(created)
    await pass(1000)
    expect([window.target.sessionId, window.selection.sessionId.value]).toEqual([null, null])
  })

  it('takes nothing along from the next new chat of its tab', async () => {
    send('silence')
    await pass(1000)
    const first = window.target.sessionId!
    window.show(null)
    // The first reply is still running, but in its own chat. If the tab's new chat counted as
    // streaming, the next message would be refused as busy.
    expect(window.chat.isChatViewStreaming(window.target)).toBe(false)
    const sent = send('hello')
    await pass(5000)
    expect([sent.result?.ok, shown()]).toEqual([true, ['hello', '> hello']])
    expect(stored(first).flatMap(({ text }) => text ?? [])).toEqual(['silence'])
  })

  it('comes back after half a minute without an answer', async () => {
    const sent = send('ignore')
    // The checks at 29 and 31 seconds enclose the limit of half a minute, so a shorter or longer
    // one fails.
    await pass(29_000)
    expect(sent.result).toBeUndefined()
    await pass(2000)
    expect(sent.result?.error).toBe('chat.sendOutcomeUnknown')
    expect(givenBack()).toBe('ignore')
  })

  it('stays sent when only the reading of the history fails afterwards', async () => {
    const sent = send('hello')
    await pass(150)
    // One failure in one request means that each fails, and Infinity means none. It sets in 150 ms
    // after the send, when the message is already accepted, so just the later reading of the
    // history suffers.
    world.network.weather = { latencyMs: 20, failsOneIn: 1, garblesOneIn: Infinity }
    await pass(5000)
    expect(sent.result).toEqual({ ok: true, messageSent: true })
    world.network.weather = { latencyMs: 20, failsOneIn: Infinity, garblesOneIn: Infinity }
    await pass(30_000)
    // Once requests work again, the chat is complete, and the failed reading has not sent the text
    // back to the composer.
    expect(stored(window.target.sessionId!)).toHaveLength(2)
    expect(shown()).toEqual(['hello', '> hello'])
    expect(givenBack()).toBeUndefined()
  })

  it('says why its agent is refused', async () => {
    const codex = { agentId: 'codex', runtime: 'codex', botAgentId: 'gone' } as const
    window.chat.chooseAgent(codex, window.target)
    const sent = send('hello')
    await pass(1000)
    expect(sent.result).toMatchObject({ errorCode: 'bot_agent.not_found', requestId: 'request' })
    expect(givenBack()).toBe('hello')
  })

  it('is refused when the server starts the chat in another folder', async () => {
    window.close()
    window = openWindow(world.network, botIds.atlas, 'gone')
    await pass(1000)
    const sent = send('hello')
    await pass(2000)
    expect(sent.result).toMatchObject({ ok: false, stage: 'startup', restoreInput: 'hello' })
    // The folder has to be compared before the text goes out: a refusal afterwards would leave the
    // message with the server.
    expect(storedTexts()).not.toContain('hello')
  })
})

describe('a message', () => {
  beforeEach(() => openChat())

  it('goes out when the connection is back, once', async () => {
    // Both are needed: a cut alone would let the window connect again and send the message right
    // away.
    world.network.isServerUp = false
    world.network.cutLines()
    const sent = send('hello')
    await pass(20_000)
    expect(shown()).toEqual([...FIRST, 'hello', '> '])
    world.network.isServerUp = true
    await pass(20_000)
    expect(sent.result?.ok).toBe(true)
    expect(stored().filter(({ text }) => text === 'hello')).toHaveLength(1)
  })

  it('that is refused returns to its composer, wherever the person is by then', async () => {
    const sent = send(' refuse ')
    // The person is in another chat when the refusal arrives. The text must wait under the chat it
    // was written for, not under the one on screen.
    window.show('atlas-long')
    await pass(2000)
    expect(sent.result).toMatchObject({
      ok: false,
      stage: 'startup',
      errorCode: 'hook.user_message_failed',
      restoreInput: ' refuse ',
      isInputRemembered: true,
    })
    expect(givenBack()).toBe(' refuse ')
    await openChat()
    // The refused message is gone from the transcript too, so it isn't both on screen and in the
    // composer.
    expect(shown()).toEqual(FIRST)
  })

  it('whose reply fails stays, with the reason in the reply', async () => {
    const sent = send('fail early')
    await pass(5000)
    // The run had been accepted, so this is a failure of the reply and not of the message. The
    // text stays in the chat and nothing returns to the composer.
    expect(sent.result).toMatchObject({ ok: false, stage: 'stream' })
    expect(shown()).toEqual([...FIRST, 'fail early', expect.stringContaining('provider_auth_failed')])
    expect(givenBack()).toBeUndefined()
  })

  it('whose reply fails for no known reason keeps that reply, which says so', async () => {
    const sent = send('silence')
    await pass(1000)
    const [invocation_id] = window.requests.keys()
    // An error with neither code nor text. The reply then shows the general wording, which appears
    // as its key "chat.sendFailed".
    world.network.say({ type: 'error', invocation_id, session_id: 'atlas-short' })
    await pass(100)
    expect(sent.result).toMatchObject({ ok: false, stage: 'stream' })
    expect(shown().slice(2)).toEqual(['silence', '> chat.sendFailed'])
  })

  it('that no answer has reached still goes out when the person goes to another bot', async () => {
    world.network.isServerUp = false
    world.network.cutLines()
    send('hello')
    await pass(100)
    world.network.isServerUp = true
    // The choice of another bot comes before the window has connected again. A message still
    // waiting to go out must survive the change, and go out once.
    void window.chat.selectBot(botIds.mira)
    await pass(3000)
    expect([storedTexts().filter((text) => text === 'hello').length, givenBack()]).toEqual([1, undefined])
  })

  it('that is stopped after a look at another bot, and never left the window, does not go out', async () => {
    world.network.isServerUp = false
    world.network.cutLines()
    await pass(100)
    const sent = send('hello')
    // Away and back again, so the stop below has to find a message that was written before the
    // change of bot.
    for (const botId of [botIds.mira, botIds.atlas]) {
      void window.chat.selectBot(botId)
      await pass(100)
    }
    window.chat.abort(window.target, { awaitOutcome: true })
    world.network.isServerUp = true
    await pass(12_000)
    expect(sent.result).toMatchObject({ ok: false })
    expect(storedTexts()).not.toContain('hello')
  })

  it.each([null, 'atlas-short'])(
    'of the chat %s that is stopped and left at once stops',
    async (sessionId) => {
      // Each frame takes a second, so the stop after 100 ms and the change of bot both precede the
      // first answer of the server.
      world.network.holdBack = () => 1000
      send('long 20000 100', { target: { ...window.target, sessionId } })
      await pass(100)
      window.chat.abort({ ...window.target, sessionId }, { awaitOutcome: true })
      void window.chat.selectBot(botIds.mira)
      await pass(3000)
      const replying = [...chats(world.network.state).keys()].filter((id) =>
        activeRun(world.network.state, id),
      )
      // The stored text proves that the message did arrive; the empty list proves that the stop
      // followed it, also for the chat that had no id when it was stopped.
      expect([storedTexts().includes('long 20000 100'), replying]).toEqual([true, []])
    },
  )

  it('that nothing answers comes back while the person is with another bot', async () => {
    world.network.killLines()
    const sent = send('hello')
    await pass(100)
    void window.chat.selectBot(botIds.mira)
    // Twelve seconds settle this one, less than half the time that a message waits when the server
    // merely ignores it.
    await pass(12_000)
    expect(sent.result).toMatchObject({ stage: 'startup', error: 'chat.sendOutcomeUnknown' })
    expect(givenBack()).toBe('hello')
  })

  it('whose reply ended while the person was with another bot is settled on their return', async () => {
    const sent = send('long 4000 100')
    await pass(800)
    void window.chat.selectBot(botIds.mira)
    await pass(10_000)
    // The reply has long ended on the server, but the send stays open while the person is with
    // another bot. It is settled from what the window learns on the return.
    expect(sent.result).toBeUndefined()
    void window.chat.selectBot(botIds.atlas)
    await pass(3000)
    expect(sent.result?.ok).toBe(true)
    // 4000 characters of the reply and the two of "> ".
    expect(shown().at(-1)).toHaveLength(4002)
  })

  it('is settled on that return also when its chat stays closed', async () => {
    const sent = send('long 4000 100')
    await pass(800)
    void window.chat.selectBot(botIds.mira)
    await pass(10_000)
    // Takes the chat out of its tab before the return, so the send can't rely on a view of its
    // chat to be settled.
    window.chat.unbindChatView('left')
    void window.chat.selectBot(botIds.atlas)
    window.show('atlas-long')
    await pass(3000)
    expect(sent.result?.ok).toBe(true)
  })

  it.each(['here', 'elsewhere'])(
    'sent %s is followed to its end when the next reply begins in the same moment',
    async (place) => {
      const sent = place === 'here' ? send('long 4000 100') : undefined
      // Puts the message into the chat on the server, as another window would. This window then
      // follows a run that it has no send of its own for.
      if (!sent) world.network.command('message', { session: 'atlas-short', text: 'long 4000 100' })
      await pass(500)
      void queue('silence')
      await pass(100)
      // Without a pause the long reply ends at once and the queued message starts right behind it,
      // so the end of one run and the start of the next arrive together.
      setPace(world.network.state, 0)
      await pass(3000)
      if (sent) expect(sent.result).toEqual({ ok: true, messageSent: true })
      // Exactly 4000 characters: if the window moved on to the next run too early, the tail of
      // this reply would be missing.
      const reply = expect.stringMatching(/^> .{4000}$/s) as string
      expect(shown().slice(2)).toEqual(['long 4000 100', reply, 'silence', '> '])
    },
  )

  it('sent in the same instant as one from another window comes back, and says why', async () => {
    const other = openWindow(world.network, botIds.atlas)
    await pass(1000)
    other.show('atlas-short')
    await pass(1000)
    const { target } = other
    // Both windows send within one tick, so neither sees the other's message and both take the
    // chat for free. The server accepts the first and refuses the second as busy.
    void other.chat.sendMessage('theirs', undefined, { target, composerScope: `${target.botId}:left` })
    const sent = send('ours')
    await pass(20_000)
    expect(sent.result).toMatchObject({ stage: 'startup', errorCode: 'session_runtime.session_busy' })
    expect([givenBack(), shown().slice(2)]).toEqual(['ours', ['theirs', '> theirs']])
  })

  it('comes back when its chat is deleted in another window', async () => {
    const sent = send('silence')
    await pass(500)
    world.network.isServerUp = false
    world.network.cutLines()
    // Deleted while the line is down, so the window gets no word of it and finds out when it
    // connects again.
    chats(world.network.state).delete('atlas-short')
    world.network.isServerUp = true
    await pass(20_000)
    expect(sent.result).toMatchObject({ ok: false, error: 'errors.session.not_found' })
    expect(givenBack()).toBe('silence')
  })

  it('to a chat that was deleted elsewhere waits in the new chat that takes its place', async () => {
    chats(world.network.state).delete('atlas-short')
    send('hello')
    await pass(1000)
    expect([window.target.sessionId, window.selection.sessionId.value]).toEqual([null, null])
    const [returned] = window.chat.returnedInputsFor(window.target, `${botIds.atlas}:left`)
    // The chat that the text was written for is gone, so it is filed under the new chat that now
    // fills the tab, together with the reason.
    expect(returned).toMatchObject({ restoreInput: 'hello', error: 'errors.session.not_found' })
    expect(window.chat.sessions.value.map(({ id }) => id)).not.toContain('atlas-short')
  })

  it.each([
    ['gives way to a new chat when the history says that it is gone', true, null],
    ['stays while the history can not be read', false, 'atlas-long'],
  ])('and its chat %s', async (_name, isDeleted, expected) => {
    // One case removes the chat, the other just makes its address fail. A failed reading is no
    // proof of a deletion, so the tab must keep its chat then.
    if (isDeleted) chats(world.network.state).delete('atlas-long')
    else world.network.refuses = (address) => address.includes('atlas-long')
    await openChat('atlas-long')
    expect(window.target.sessionId).toBe(expected)
  })

  it('is refused without a frame while the chat is busy or unknown', async () => {
    send('silence')
    await pass(500)
    const busy = send('hello')
    const unknown = send('hello', { target: { sessionId: 'nowhere' } })
    const empty = send('  ')
    await pass(500)
    // Three different reasons with one result: no error and no text to restore, so no composer is
    // disturbed.
    for (const { result } of [busy, unknown, empty]) expect(result).toEqual({ ok: false, stage: 'startup' })
  })

  it('that activates skills is shown by its run, not before', async () => {
    const sent = send('now', { requestedSkills: [{ name: 'release-notes' }, { name: 'release-notes' }] })
    // Checked in the same tick as the send, where an ordinary message would already be on screen.
    expect(shown()).toEqual(FIRST)
    await pass(10_000)
    expect(sent.result?.ok).toBe(true)
    // The skill was asked for twice and is stored once. The activation is the last turn but one,
    // because its reply follows it.
    expect(stored().at(-2)?.skill_activation?.skills).toHaveLength(1)
  })

  const file: OutgoingAttachment = { type: 'file', base64: 'data:,x', mime: 'text/plain', name: 'x.txt' }
  it.each([
    ['/help me', { requestedSkills: [{ name: 'a' }] }, [], 'slash.skill_syntax_invalid'],
    ['/help', {}, [file], 'slash.attachments_unsupported'],
    ['/release-notes', {}, [file], 'slash.attachments_unsupported'],
  ])('"%s" is refused with what it can not carry', async (text, options, attachments, code) => {
    const sent = send(text, options, attachments)
    await pass(500)
    expect(sent.result).toMatchObject({ ok: false, error: `errors.${code}`, restoreInput: text })
    // The result carries the catalog text, here "errors." and the code, while the event keeps the
    // bare code. It is found by bot and chat alone, without the composer's scope.
    const scope = { botId: botIds.atlas, sessionId: 'atlas-short' }
    expect(window.chat.commandEventForScope(scope)).toMatchObject({ code })
  })
})

describe('a stop', () => {
  const stop = () => window.chat.abort(window.target, { awaitOutcome: true })
  beforeEach(() => openChat())

  it('before the reply says anything takes the message back', async () => {
    const sent = send('silence')
    await pass(500)
    stop()
    // Checked before any time passes: the text is back in the composer at once, while the chat
    // still waits to hear how the stop ended.
    expect([window.chat.isChatViewStopping(window.target), givenBack()]).toEqual([true, 'silence'])
    await pass(1000)
    expect(sent.result).toMatchObject({ ok: false, stage: 'startup', error: '', restoreInput: 'silence' })
    expect([shown(), givenBack()]).toEqual([FIRST, 'silence'])
    expect(window.chat.isChatViewStopping(window.target)).toBe(false)
  })

  it('that comes too late leaves the message in its chat alone', async () => {
    // With a second of delay, the stop at 900 ms comes when the server is past the point of
    // undoing, though nothing of the reply has reached the window.
    world.network.holdBack = () => 1000
    const onStoppedTooLate = vi.fn()
    const sent = send('plain', { onStoppedTooLate })
    await pass(900)
    stop()
    expect(givenBack()).toBe('plain')
    // Until the outcome is known the chat counts as stopping, and the callback must not run early.
    // Each round checks both.
    while (!sent.result) {
      expect([window.chat.isChatViewStopping(window.target), onStoppedTooLate.mock.calls]).toEqual([true, []])
      await pass(100)
    }
    expect(onStoppedTooLate).toHaveBeenCalledOnce()
    // The text that was handed back is withdrawn, since the message stands in the chat after all.
    // Otherwise it could be sent twice.
    expect([givenBack(), shown()[2]]).toEqual([undefined, 'plain'])
  })

  it('takes skills and agent along when it undoes the chat', async () => {
    window.show(null)
    send('silence', { requestedSkills: [{ name: 'release-notes' }] })
    await pass(1000)
    stop()
    const composerScope = `${botIds.atlas}:left`
    const [returned] = window.chat.returnedInputsFor(window.target, composerScope)
    // The person takes the returned text before the chat is undone. What comes back afterwards
    // therefore has an empty text, but still has its skills.
    window.chat.takeUnsentInput(returned!.id)
    await pass(5000)
    expect(window.target.sessionId).toBeNull()
    expect(window.chat.returnedInputsFor(window.target, composerScope)).toMatchObject([
      { restoreInput: '', restoreRequestedSkills: [{ name: 'release-notes' }] },
    ])
  })

  it('leaves a new chat in which more was written since', async () => {
    window.show(null)
    send('silence')
    await pass(1000)
    const { sessionId } = window.target
    // A second message in the same new chat, added before the stop. Removing the whole chat would
    // now lose it.
    void queue('hello')
    await pass(100)
    stop()
    await pass(10_000)
    // The stopped message is gone and the later one remains; undefined is its reply, which has no
    // text field.
    expect(stored(sessionId!).map(({ text }) => text)).toEqual(['hello', undefined])
    expect([shown(), givenBack()]).toEqual([['hello', '> hello'], 'silence'])
  })

  it('leaves what the reply has said, and is no failure', async () => {
    const sent = send('long 4000 20')
    await pass(2000)
    stop()
    await pass(1000)
    // The stage is "stream" because the reply had begun, and the empty error marks a stop, not a
    // failure. No text returns, since the message stays in its chat.
    expect(sent.result).toEqual({ ok: false, stage: 'stream', error: '' })
    expect(shown().slice(2)).toEqual(['long 4000 20', expect.stringMatching(/^> ./)])
    expect(stored()).toHaveLength(4)
  })

  it('takes back at once what never left the window', async () => {
    world.network.isServerUp = false
    world.network.cutLines()
    // Gives the window time to notice the cut, so the message is held in the window and not handed
    // to a dead line.
    await pass(10)
    const sent = send('hello')
    stop()
    await pass(10)
    expect(sent.result).toMatchObject({ stage: 'startup', error: '', restoreInput: 'hello' })
    world.network.isServerUp = true
    await pass(30_000)
    // Half a minute with the server back, and the chat still has its two first turns: the held
    // message was dropped, not just hidden.
    expect(stored()).toHaveLength(2)
  })

  it('that nobody answers keeps the message on screen until the history tells', async () => {
    const sent = send('silence')
    await pass(500)
    world.network.isServerUp = false
    world.network.cutLines()
    await pass(10)
    stop()
    await pass(20_000)
    // The server may still be running the message, so its text is not handed out for good yet; the
    // result says no more than that the send was stopped.
    expect(sent.result).toEqual({ ok: false, stage: 'stream', error: '' })
    expect(shown()).toContain('silence')
    world.network.isServerUp = true
    await pass(20_000)
    // Ends the run on the server, where it was still active because the stop never arrived. From
    // the history the window then learns that the message is gone, and returns its text.
    activeRun(world.network.state, 'atlas-short')!.stop()
    await pass(5000)
    expect([shown(), givenBack()]).toEqual([FIRST, 'silence'])
  })

  it.each([
    ['takes the message back', 'silence', [], 'silence'],
    ['leaves a message that has its reply', 'hello', ['hello', '> hello'], undefined],
  ])('of a new chat whose run is not known yet %s', async (_outcome, text, left, returned) => {
    window.show(null)
    const before = chats(world.network.state).size
    // Two seconds for each frame: at the stop after 500 ms the window knows neither chat nor run.
    // The text is handed back for now, and the outcome decides whether it stays.
    world.network.holdBack = () => 2000
    const sent = send(text)
    await pass(500)
    stop()
    await pass(100)
    expect([sent.result, givenBack()]).toEqual([undefined, text])
    await pass(10_000)
    expect([shown(), givenBack()]).toEqual([left, returned])
    // An empty list gives 0, a filled one 1: the undone chat leaves no trace, and the one with its
    // reply counts as one more.
    expect(chats(world.network.state).size - before).toBe(left.length && 1)
    expect([...chats(world.network.state).keys()].some((id) => activeRun(world.network.state, id))).toBe(
      false,
    )
  })
})

describe('a retry or an edit', () => {
  beforeEach(() => openChat())
  // Asks the server at each call, since a retry or an edit can give the latest turn another id.
  const lastTurnId = () => stored().at(-1)!.turn_id

  function replace(call: Promise<SendMessageResult>) {
    const sent: { result?: SendMessageResult } = {}
    void call.then((result) => (sent.result = result))
    return sent
  }
  const retry = () => replace(window.chat.retryLatestAssistant(lastTurnId(), { target: window.target }))
  const edit = (text: string) =>
    replace(window.chat.editLatestUser(lastTurnId(), text, { target: window.target }))

  it('replaces the latest turns at once, and for good', async () => {
    // A retry replaces the reply alone, while the edit below replaces question and reply. Both
    // show on the same tick, before the server answers.
    const retried = retry()
    expect(shown()).toEqual(['question 1', '> '])
    await pass(3000)
    // Without messageSent, unlike the result of a new message.
    expect([retried.result, shown()]).toEqual([{ ok: true }, ['question 1', '> question 1']])
    const edited = edit(' better ')
    expect(shown()).toEqual(['better', '> '])
    await pass(3000)
    expect([edited.result, shown()]).toEqual([{ ok: true }, ['better', '> better']])
  })

  it.each(['here', 'in another window'])(
    'puts the old turns back when it is stopped %s before it says anything',
    async (place) => {
      const other = openWindow(world.network, botIds.atlas)
      other.show('atlas-short')
      const edited = edit('silence')
      await pass(500)
      // The edit is made in this window in both cases; just the stop comes from one or the other.
      // The result has to be the same, so it can't depend on a local abort.
      const { chat, target } = place === 'here' ? window : other
      chat.abort(target, { awaitOutcome: true })
      await pass(2000)
      expect(edited.result).toEqual({
        ok: false,
        stage: 'startup',
        error: '',
        restoreInput: 'silence',
        isInputRemembered: true,
      })
      expect(shown()).toEqual(FIRST)
      other.close()
    },
  )

  it('gives its text back when it was stopped elsewhere while the connection was down', async () => {
    const edited = edit('silence')
    await pass(500)
    world.network.isServerUp = false
    world.network.cutLines()
    activeRun(world.network.state, 'atlas-short')!.stop()
    await pass(500)
    // By the time the line is back, the edit has been stopped and another message follows the old
    // turns. The window has to tell from the history alone that its edit came to nothing.
    world.network.command('message', { session: 'atlas-short', text: 'hello' })
    world.network.isServerUp = true
    await pass(20_000)
    expect(edited.result).toMatchObject({ ok: false, restoreInput: 'silence' })
    expect(shown()).toEqual([...FIRST, 'hello', '> hello'])
  })

  it('is for the latest turns only', async () => {
    send('hello')
    await pass(3000)
    // This turn was the latest until "hello" was sent. The retry is refused, and all four turns
    // stay.
    const older = replace(window.chat.retryLatestAssistant('atlas-short-1', { target: window.target }))
    const blank = edit('  ')
    await pass(100)
    for (const { result } of [older, blank]) expect(result).toMatchObject({ ok: false, stage: 'startup' })
    expect(shown()).toHaveLength(4)
  })
})

it('moves a chat up in the list with the message or retry itself, and not later under the next click', async () => {
  const newest = () => sortByRecency(window.chat.sessions.value)[0]?.id
  await openChat('atlas-long')
  send('one')
  // No time passes between the send and this check: the chat moves when the message is sent, not
  // when the server answers.
  expect(newest()).toBe('atlas-long')
  await pass(5000)
  await openChat()
  void window.chat.retryLatestAssistant('atlas-short-1', { target: window.target })
  expect(newest()).toBe('atlas-short')
})

it('catches up with another window when the history can be read again', async () => {
  const other = openWindow(world.network, botIds.atlas)
  await openChat()
  await pass(1000)
  world.network.isServerUp = false
  world.network.cutLines()
  await pass(10)
  world.network.command('message', { session: 'atlas-short', text: 'from elsewhere' })
  await pass(5000)
  world.network.isServerUp = true
  // The line is up again but the history still fails, so the message from elsewhere can't be read
  // yet. The window has to keep trying, not take the first failure as final.
  world.network.refuses = (address) => address.includes('/messages')
  await pass(20_000)
  world.network.refuses = () => false
  await pass(60_000)
  const turns = window.chat.chatView(window.target).transcript.messages
  // The two first turns and the two from elsewhere, with none left as a reply in progress.
  expect(turns.map(({ settled }) => settled)).toEqual([true, true, true, true])
  other.close()
})

it('leaves nothing of the former person at a sign-out, and stops what they had running', async () => {
  await openChat()
  // Leaves the second send without a known chat at the sign-out, so one run is under way and one
  // chat is still being made.
  world.network.holdBack = (frame) => (frame.includes('"session_created"') ? 5000 : 0)
  const sent = send('silence')
  const first = send('hello', { target: { botId: botIds.atlas, sessionId: null, viewId: 'right' } })
  await pass(500)
  window.signOut()
  await pass(60_000)
  expect(sent.result).toMatchObject({ ok: false })
  // Its outcome doesn't matter, but the promise must settle, or its caller would wait for good.
  expect(first.result).toBeDefined()
  expect(activeRun(world.network.state, 'atlas-short')).toBeUndefined()
  expect(givenBack()).toBeUndefined()
  expect(window.selection.currentBotId.value).toBeNull()
  expect(window.chat.sessions.value).toEqual([])
  expect(window.chat.knownSessions.value).toEqual([])
})

// Both take the chat away from the screen, but neither is a sign-out by the person. The run must
// go on, where a real sign-out stops it.
it.each([
  ['the sign-in expires', () => window.signOut('unauthorized')],
  ['one looks at another team', () => (window.selection.currentBotId.value = null)],
])('lets the bot work on while %s', async (_event, happen) => {
  await openChat()
  send('silence')
  await pass(500)
  happen()
  await pass(60_000)
  expect(activeRun(world.network.state, 'atlas-short')).toBeDefined()
})

it('keeps the words of a reply that the server loses', async () => {
  await openChat()
  const sent = send('long 4000 100')
  await pass(2000)
  // The run is lost halfway through the reply, and the send ends as a failure of stage "stream".
  restart()
  await pass(20_000)
  expect(sent.result).toMatchObject({ ok: false, stage: 'stream' })
  // The text block that the server still holds of the broken reply; the window must show at least
  // these words.
  const words = stored()
    .at(-1)!
    .messages!.find(({ type }) => type === 'text')
  expect(shown().at(-1)).toContain(words && 'content' in words && words.content)
})
