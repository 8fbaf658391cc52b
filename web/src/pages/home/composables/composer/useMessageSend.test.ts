import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import type { ChatViewTarget, OutgoingAttachment } from '@/store/chat/types'
import { type MessageSendDeps, useMessageSend } from './useMessageSend'

const store = vi.hoisted(() => ({ chat: {} }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))
vi.mock('vue-i18n', async (original) => ({
  ...(await original<object>()),
  useI18n: () => ({ t: (key: string) => key }),
}))

const FILE = new File(['1,2'], 'sales.csv')
const READ: OutgoingAttachment[] = [{ type: 'file', name: 'sales.csv', mime: 'text/csv', base64: 'MSwy' }]

/** Sends a text with a file, and lets `meanwhile` happen before the reading of the file ends. */
async function send(isReadable: boolean, meanwhile: (scene: Scene) => void) {
  const scene = createScene(isReadable)
  const sending = scene.executeComposerSend({ text: 'Sum these up' })
  meanwhile(scene)
  await sending
  expect(scene.chat.sendMessage).not.toHaveBeenCalled()
  expect(scene.composer.isSendStarting).toBe(false)
  return scene
}

type Scene = ReturnType<typeof createScene>
function createScene(isReadable: boolean) {
  const chat = {
    currentBotId: 'mira' as string | null,
    sendMessage: vi.fn(),
    rememberStartupSendFailure: vi.fn(),
  }
  store.chat = chat
  const target: ChatViewTarget = { botId: 'mira', sessionId: 'sales', viewId: 'tab' }
  const pane = { target }
  const composer = {
    scope: 'mira:tab',
    text: 'Sum these up ',
    skills: [],
    isSendStarting: false,
    attachments: {
      pendingFiles: [FILE],
      readForSend: () => (isReadable ? Promise.resolve(READ) : Promise.reject(new Error('The file is gone'))),
    },
    clearError: vi.fn(),
    setError: vi.fn(),
    takeOut: vi.fn(),
  }
  const deps = { pane, composer, captureChoices: () => ({ finish() {} }) } as unknown as MessageSendDeps
  const scope = effectScope()
  return { chat, pane, composer, close: () => scope.stop(), ...scope.run(() => useMessageSend(deps))! }
}

it('leaves a message whose file is unreadable in its composer, and says why', async () => {
  const { chat, composer } = await send(false, () => {})
  expect(composer.setError).toHaveBeenCalledWith(new Error('The file is gone'), 'chat.sendFailed')
  expect(composer.takeOut).not.toHaveBeenCalled()
  expect(chat.rememberStartupSendFailure).not.toHaveBeenCalled()
})

it.each<[string, boolean, (scene: Scene) => void]>([
  ['the tab shows another chat', false, ({ pane }) => (pane.target = { ...pane.target, sessionId: 'other' })],
  ['the tab is closed', false, ({ close }) => close()],
  ['another bot is chosen', true, ({ chat }) => (chat.currentBotId = 'otto')],
])('keeps an unsent message and the reason for its chat when %s', async (_, isReadable, meanwhile) => {
  const { chat, composer } = await send(isReadable, meanwhile)
  expect(chat.rememberStartupSendFailure).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      botId: 'mira',
      sessionId: 'sales',
      restoreInput: 'Sum these up ',
      restoreAttachments: isReadable ? READ : undefined,
      error: expect.stringMatching(/\S/),
    }),
  )
  expect(composer.takeOut).toHaveBeenCalledWith({
    text: 'Sum these up',
    files: isReadable ? [FILE] : [],
    skills: [],
  })
})

it('keeps nothing after a sign-out', async () => {
  const { chat } = await send(true, ({ chat }) => (chat.currentBotId = null))
  expect(chat.rememberStartupSendFailure).not.toHaveBeenCalled()
})

it('takes nothing of the next message along with a text that has left the composer before', async () => {
  const { chat, composer, executeComposerSend } = createScene(true)
  chat.sendMessage.mockResolvedValue({ ok: true })
  composer.text = 'And draw them'
  await executeComposerSend({ text: 'Sum these up', hasLeft: true })
  expect(chat.sendMessage).toHaveBeenCalledWith('Sum these up', [], expect.anything())
  expect(composer.takeOut).not.toHaveBeenCalled()
})

it('leaves a first message that waits for its own chat again in no other chat of its tab', async () => {
  const { chat, pane, composer, executeComposerSend } = createScene(true)
  pane.target = { ...pane.target, sessionId: null }
  chat.sendMessage.mockImplementation(async () => {
    pane.target = { ...pane.target, sessionId: 'sales' }
    return { ok: false, stage: 'startup', isInputRemembered: true }
  })
  await executeComposerSend({ text: 'Sum these up' })
  expect(composer.takeOut).toHaveBeenCalledOnce()
})
