import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import type { ChatViewTarget, OutgoingAttachment, SendMessageOptions } from '@/store/chat/types'
import { type MessageSendDeps, useMessageSend } from './useMessageSend'

const store = vi.hoisted(() => ({ chat: {} }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))
vi.mock('vue-i18n', async (original) => ({
  ...(await original<object>()),
  useI18n: () => ({ t: (key: string) => key }),
}))

type Send = (
  text: string,
  files: OutgoingAttachment[],
  options: SendMessageOptions,
) => Promise<{ ok: boolean }>

const FILE = new File(['1,2'], 'sales.csv')
const READ: OutgoingAttachment[] = [{ type: 'file', name: 'sales.csv', mime: 'text/csv', base64: 'MSwy' }]

function createScene({ isReadable = true } = {}) {
  const chat = {
    currentBotId: 'mira' as string | null,
    sendMessage: vi.fn<Send>(async () => ({ ok: true })),
  }
  store.chat = chat
  const target: ChatViewTarget = { botId: 'mira', sessionId: 'sales', viewId: 'tab' }
  const composer = {
    scope: 'mira:tab',
    text: 'Sum these up ',
    skills: [],
    isReadingFiles: false,
    attachments: {
      pendingFiles: [FILE],
      readForSend: () => (isReadable ? Promise.resolve(READ) : Promise.reject(new Error('The file is gone'))),
    },
    clearError: vi.fn(),
    setError: vi.fn(),
    empty: vi.fn(),
    dropCopy: vi.fn(),
  }
  const deps = { pane: { target }, composer, captureChoices: () => ({ finish() {} }) }
  const send = effectScope().run(() => useMessageSend(deps as unknown as MessageSendDeps))!
  return { chat, composer, ...send }
}

it('keeps a message in its composer while its files are read, and no longer than that', async () => {
  const { chat, composer, executeComposerSend } = createScene()
  const sending = executeComposerSend({ text: 'Sum these up' })
  expect([composer.isReadingFiles, composer.empty.mock.calls.length]).toEqual([true, 0])
  await sending
  expect([composer.isReadingFiles, composer.empty.mock.calls.length]).toEqual([false, 1])
  expect(chat.sendMessage).toHaveBeenCalledWith('Sum these up ', READ, expect.anything())
  chat.sendMessage.mock.calls[0]![2].onStoppedTooLate!()
  expect(composer.dropCopy).toHaveBeenCalledWith('Sum these up ')
})

it('leaves a message whose file is unreadable in its composer, and says why', async () => {
  const { chat, composer, executeComposerSend } = createScene({ isReadable: false })
  await executeComposerSend({ text: 'Sum these up' })
  expect(composer.setError).toHaveBeenCalledWith(new Error('The file is gone'), 'chat.sendFailed')
  expect([chat.sendMessage.mock.calls, composer.empty.mock.calls]).toEqual([[], []])
})

it('leaves a message in its composer when another bot is chosen before its files are read', async () => {
  const { chat, composer, executeComposerSend } = createScene()
  const sending = executeComposerSend({ text: 'Sum these up' })
  chat.currentBotId = 'otto'
  await sending
  expect([chat.sendMessage.mock.calls, composer.empty.mock.calls]).toEqual([[], []])
})

it('takes nothing of the next message along with a text that has left the composer before', async () => {
  const { chat, composer, executeComposerSend } = createScene()
  composer.text = 'And draw them'
  await executeComposerSend({ text: 'Sum these up', hasLeft: true })
  expect(chat.sendMessage).toHaveBeenCalledWith('Sum these up', [], expect.anything())
  expect(composer.empty).not.toHaveBeenCalled()
})
