// @vitest-environment node
import { createWorld, type World } from '@dev/virtual-world'
import { beforeEach, describe, expect, it } from 'vitest'
import { activeRun } from '@dev/server/chat/run'
import { botIds } from '@dev/server/world/bots'
import { chats } from '@dev/server/world/chats'
import { openComposers } from '@dev/virtual-world/composers'
import { Device } from '@dev/virtual-world/device'
import { type ChatWindow, openWindow } from '@dev/virtual-world/window'
import type { OutgoingAttachment, ToolCallBlock } from '../types'

const CHAT = 'atlas-short'

let world: World
let device: Device
let window: ChatWindow
let composers: ReturnType<typeof openComposers>

const pass = (ms: number) => world.clock.advance(ms)

/**
 * Opens a window on the shared device and makes it, with its composers, the one that the helpers
 * below read. It does not close the previous window: a test that calls it twice has two windows
 * open. A sessionId of null shows a chat that has no session yet, while leaving it out shows CHAT.
 */
async function open({ windowId = undefined as string | undefined, sessionId = CHAT as string | null } = {}) {
  window = openWindow(world.network, botIds.atlas, '', device.openWindow(windowId))
  composers = openComposers(window)
  await pass(1000)
  window.show(sessionId)
  await pass(1000)
}

async function reload() {
  window.close()
  // The page comes back under the same window id, as a browser tab does on a reload. Inputs stored
  // under that id count as left behind, even while the id is listed as open.
  await open({ windowId: window.page.device.windowId() })
}

beforeEach(async () => {
  world = await createWorld()
  device = new Device()
  await open()
})

async function goOffline() {
  world.network.isServerUp = false
  world.network.cutLines()
  await pass(100)
}
const goOnline = () => (world.network.isServerUp = true)

const send = (text: string, attachments?: OutgoingAttachment[]) =>
  window.chat.sendMessage(text, attachments, { target: window.target })
const stop = () => window.chat.abort(window.target, { awaitOutcome: true })
const turns = () => window.chat.chatView(window.target).transcript.visibleMessages.value
/**
 * Reads only the composers of the window opened last, so after a reload the list starts empty
 * again. An empty error means that the user stopped the message.
 */
const returned = () => composers.receipts.map(({ text, error }) => [text, error])
/**
 * Counts over all chats of the server, so a copy that landed in another chat is found too.
 */
const timesStored = (text: string) =>
  [...chats(world.network.state).values()].flatMap((chat) => chat.turns).filter((turn) => turn.text === text)
    .length

/**
 * The size counts base64 characters, not decoded bytes: fileOf(4_000_000) stands for 3,000,000
 * bytes of content.
 */
const fileOf = (bytes: number): OutgoingAttachment => ({
  type: 'file',
  name: 'tides.bin',
  mime: 'application/octet-stream',
  base64: `data:application/octet-stream;base64,${'A'.repeat(bytes)}`,
})

describe('a message without an answer', () => {
  it('comes back after a reload, once, and is not sent', async () => {
    await goOffline()
    void send('hello')
    await pass(100)
    goOnline()
    await reload()
    expect(returned()).toEqual([['hello', 'chat.sendFailed']])
    // The second reload shows that handing the text to a composer also removed the device's copy;
    // otherwise it would come back again here.
    await reload()
    await pass(60_000)
    expect(returned()).toEqual([])
    expect(timesStored('hello')).toBe(0)
  })

  it('is reported as possibly received when it has left the window', async () => {
    // Unlike cutLines, this leaves the line dead without a close, so the request still leaves the
    // window and the outcome is unknown rather than failed.
    world.network.killLines()
    void send('hello')
    await pass(100)
    await reload()
    expect(returned()).toEqual([['hello', 'chat.sendOutcomeUnknown']])
  })

  it('brings its files and skills along, and then leaves nothing on the device', async () => {
    await goOffline()
    void window.chat.sendMessage('hello', [fileOf(8)], {
      target: window.target,
      requestedSkills: [{ name: 'tides' }],
    })
    await pass(100)
    window.close()
    goOnline()
    // No composer shows the chat yet, so the recovered input waits in memory and can be inspected
    // before one takes it. No window id is passed here, so the recovery rests on the old window
    // being closed.
    await open({ sessionId: null })
    const [input] = window.chat.returnedInputsFor({ ...window.target, sessionId: CHAT }, 'any')
    expect(input).toMatchObject({
      restoreAttachments: [fileOf(8)],
      restoreRequestedSkills: [{ name: 'tides' }],
    })
    expect(returned()).toEqual([])
    window.show(CHAT)
    await pass(100)
    expect([device.inputs.size, device.attachments.size]).toEqual([0, 0])
  })

  it('is left alone by another window while its own is open', async () => {
    const { network } = world
    // open() takes 2000 ms, less than the 3000 ms of delay, so the second window looks at the
    // device while the first window's message is still on its way.
    network.holdBack = (frame) => (frame.includes('invocation_id') ? 3000 : 0)
    void send('hello')
    await open()
    await pass(10_000)
    expect(returned()).toEqual([])
    expect(device.inputs.size).toBe(0)
  })

  it('goes to the next composer of its chat when its tab is closed', async () => {
    await goOffline()
    void send('refuse')
    window.closeTab()
    goOnline()
    await pass(5000)
    expect(returned()).toEqual([])
    window.show(CHAT)
    await pass(100)
    expect(composers.receipts).toMatchObject([{ text: 'refuse', sessionId: CHAT }])
  })

  it('is not kept as unsent when its answer comes after a change of team', async () => {
    world.network.holdBack = () => 1000
    void send('hello')
    await pass(500)
    // The reset empties the memory while the request is still on its way. When the answer comes,
    // the input can be found only through its copy on the device, which has to go then.
    window.chat.resetUserScopedState({ clearSelection: true })
    await pass(3000)
    expect([timesStored('hello'), device.inputs.size]).toEqual([1, 0])
  })

  it('can be stopped', async () => {
    await goOffline()
    void send('one')
    expect(window.chat.isChatViewStreaming(window.target)).toBe(true)
    stop()
    await pass(100)
    expect(returned()).toEqual([['one', '']])
  })

  it('keeps the chat that it may have begun', async () => {
    window.show(null)
    // The server stores the message, but the window does not hear of it within the 40 s below.
    // That is why the text comes back with an unknown outcome although it is stored once.
    world.network.holdBack = (frame) => (frame.includes('run_accepted') ? 60_000 : 0)
    void send('hello')
    await pass(40_000)
    expect(returned()).toEqual([['hello', 'chat.sendOutcomeUnknown']])
    expect(timesStored('hello')).toBe(1)
  })
})

/** The tool call with which the reply to this message waits for the user, while the line is dead. */
async function waitOffline(text: string) {
  void send(text)
  await pass(20_000)
  // The reply is read before the line is cut. The text has to lead to a tool call that waits for
  // an answer or an approval, or the callers' destructuring throws.
  const blocks = turns().flatMap((turn) => (turn.role === 'assistant' ? turn.messages : []))
  await goOffline()
  return blocks.find((block) => block.type === 'tool' && (block.userInput || block.approval)) as ToolCallBlock
}

async function answerOffline() {
  const { userInput } = await waitOffline('question short')
  window.chat.respondUserInput(
    userInput!,
    { answers: [{ question_id: 'name', text: 'Berth' }] },
    window.target,
  )
}

it('writes nothing back to the device that a sign-out has cleared', async () => {
  await answerOffline()
  window.show('atlas-long')
  await pass(10_000)
  void send('hello')
  // The order matters: the device is cleared while an answer and a message are still without a
  // reply, and the minute that follows gives a late failure the time to write them back.
  device.inputs.clear()
  window.signOut()
  await pass(60_000)
  expect([device.inputs.size, returned()]).toEqual([0, []])
})

describe.each([
  ['a reload', reload, true],
  [
    // Its requests still arrive, since the line is back in time.
    'a visit to another bot',
    async () => {
      for (const botId of [botIds.mira, botIds.atlas]) {
        void window.chat.selectBot(botId)
        await pass(2000)
      }
    },
    false,
  ],
])('after %s', (_, leaveAndReturn, isBack) => {
  /** The text is in the composer after a reload, and in the chat after a visit. */
  function expectOnce(text: string) {
    // The two checks together mean exactly one place: a text found in both, or in neither, fails
    // one of them.
    expect(returned()).toEqual(isBack ? [[text, 'chat.sendFailed']] : [])
    expect(JSON.stringify(turns()).includes(text)).toBe(!isBack)
  }

  it('an edit without an answer is there once', async () => {
    await goOffline()
    void window.chat.editLatestUser(`${CHAT}-1`, 'changed', { target: window.target })
    goOnline()
    await leaveAndReturn()
    expectOnce('changed')
  })

  it('a typed answer without an answer is there once', async () => {
    await answerOffline()
    goOnline()
    await leaveAndReturn()
    expectOnce('Berth')
  })

  it('the reason of a rejection without an answer is there once', async () => {
    const { approval } = await waitOffline('approval')
    window.chat.respondToolApproval(approval!, 'reject', window.target, undefined, 'Use the other berth')
    goOnline()
    await leaveAndReturn()
    expectOnce('Use the other berth')
  })
})

it('gives a refused edit to its editor, and to the composer only when that is gone', async () => {
  const edit = (text: string, isOpen: boolean) => {
    // reopenEditor tells whether the editor took the text back: with true no composer may receive
    // it, with false the composer is what is left.
    void window.chat.editLatestUser(`${CHAT}-1`, text, { target: window.target, reopenEditor: () => isOpen })
    return pass(5000)
  }
  await edit('fail early', true)
  expect([returned(), device.inputs.size]).toEqual([[], 0])
  await edit('fail early', false)
  expect(composers.receipts).toMatchObject([{ text: 'fail early' }])
})

describe('a line that dies without a close', () => {
  it.each([
    ['a message', undefined],
    ['a message with a large file', [fileOf(4_000_000)]],
  ])('is replaced within 20 s of %s, which arrives once', async (_, attachments) => {
    world.network.killLines()
    // The promise is kept and awaited after the passes, because awaiting it here would stop the
    // test from advancing the clock that the answer depends on.
    const sent = send('hello', attachments)
    await pass(20_000)
    expect(timesStored('hello')).toBe(1)
    await pass(5000)
    expect(await sent).toMatchObject({ ok: true })
  })

  it('is replaced within 20 s of a stop, which then reaches the run', async () => {
    void send('long 60000 5')
    await pass(2000)
    world.network.killLines()
    stop()
    await pass(20_000)
    expect(activeRun(world.network.state, CHAT)).toBeUndefined()
    expect(window.chat.isChatViewStreaming(window.target)).toBe(false)
  })

  it('is noticed in the middle of a reply without any action', async () => {
    const sent = send('long 400 5')
    await pass(1000)
    world.network.killLines()
    await pass(50_000)
    expect(await sent).toMatchObject({ ok: true })
  })

  it('does not end a message that was accepted just before, which comes back when it is dropped', async () => {
    world.network.holdBack = (frame) => (frame.includes('runtime_delta') ? 1000 : 0)
    const sent = send('silence')
    await pass(500)
    world.network.killLines()
    await pass(60_000)
    // The run was accepted, so its silence is no failure: it is still active after the minute, and
    // the message is returned only once the run is stopped on the server.
    activeRun(world.network.state, CHAT)!.stop()
    await pass(5000)
    expect(await sent).toMatchObject({ ok: false })
    expect(returned()).toEqual([['silence', '']])
  })

  it('is reported while tickets get no answer, and comes back when they do', async () => {
    world.network.isSilent = true
    world.network.cutLines()
    await pass(17_000)
    expect(window.chat.isConnectionLost.value).toBe(true)
    world.network.isSilent = false
    await pass(100)
    window.chat.reconnectNow()
    await pass(100)
    expect(window.chat.isConnectionLost.value).toBe(false)
  })

  it('ends the wait for a history with a failure that can be retried', async () => {
    world.network.isSilent = true
    window.show('atlas-long')
    await pass(21_000)
    const view = window.chat.chatView(window.target)
    expect([view.initialLoadFailed.value, view.transcript.loadingMessages.value]).toEqual([true, false])
  })
})

describe('a living line is kept', () => {
  // At 20 bytes per ms the file of 4,000,000 characters takes about 200 s, which fits into the 300
  // s that each round waits.
  it.each([
    ['with 10 s for each answer', { slownessMs: 10_000 }, undefined],
    ['while a large file takes minutes', { uploadBytesPerMs: 20 }, [fileOf(4_000_000)]],
  ])('%s', async (_, slowness, attachments) => {
    Object.assign(world.network, slowness)
    for (const sessionId of [CHAT, null]) {
      window.show(sessionId)
      const sent = send('hello', attachments)
      await pass(300_000)
      expect(await sent).toMatchObject({ ok: true })
    }
    // The loop sends once into an existing chat and once into a new one, which makes two stored
    // messages. One connection for both shows that slowness alone did not get the line replaced.
    expect([world.network.connections, timesStored('hello')]).toEqual([1, 2])
  })
})

it('says so when a stop can not be sent', async () => {
  void send('long 60000 5')
  await pass(2000)
  await goOffline()
  stop()
  expect(window.errors).toEqual(['chat.tools.userInputConnectionLost'])
})
