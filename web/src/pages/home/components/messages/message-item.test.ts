import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent, h, nextTick, shallowReactive } from 'vue'
import { reasoning, text, tool, written } from '@/store/chat/chat.fixtures'
import { asked, openTranscript, replied } from '@/store/chat/transcript/transcript.fixtures'
import type { ChatMessage, UIMessage } from '@/store/chat/types'
import { provideUserEditDraft, type UserEditDraftSlot } from '../../composables/messages/user-edit-draft'
import { mountInChat, toolCall } from '../chat-view.fixtures'
import MessageItem from './message-item.vue'

afterEach(() => document.body.replaceChildren())

const frame = () => new Promise((done) => requestAnimationFrame(done))

async function show(message: ChatMessage, props: Record<string, unknown> = {}) {
  const item = mountInChat(MessageItem, { props: { message, ...props } })
  await nextTick()
  return item
}

const reply = (messages: UIMessage[], fields = {}): ChatMessage =>
  shallowReactive({
    id: 'a',
    role: 'assistant',
    turnId: 't',
    timestamp: '2024-05-15T09:00:00Z',
    streaming: false,
    messages,
    ...fields,
  })
const question = (fields = {}): ChatMessage =>
  shallowReactive({
    id: 'u',
    role: 'user',
    turnId: 't',
    timestamp: '',
    streaming: false,
    text: 'Why?',
    attachments: [],
    isSelf: true,
    ...fields,
  })

it('draws nothing again but the words that arrive', async () => {
  const { transcript, startRun, changeRun, stored } = openTranscript()
  stored.push(asked('u1', 'old', 1), replied('a1', 'old', 1))
  await transcript.refreshCurrentSession()
  startRun({
    turn_position: 2,
    messages: [
      reasoning(0),
      tool(1, { name: 'read', running: false, output: 'x', input: { path: 'a' } }),
      text(2, 'First.\n\nSecond.'),
      tool(3, { running: false, output: 'x', input: { command: 'ls' } }),
      text(4, 'Done.\n\nAnd'),
    ],
  })
  const redrawn = new Set<HTMLElement>()
  const items = transcript.messages.map((message) =>
    mountInChat(MessageItem, { props: { message }, onRedraw: (element) => redrawn.add(element) }),
  )
  // Components that load on demand draw once more when they have arrived.
  await vi.dynamicImportSettled()
  await frame()
  await frame()
  redrawn.clear()

  changeRun(written(' more', 4))
  const lines = () => items.at(-1)!.findAll('p')
  await expect.poll(() => lines().at(-1)!.text()).toBe('And more')
  const grown = lines().at(-1)!
  expect(redrawn.size).toBeGreaterThan(0)
  expect([...redrawn].filter((element) => !element.contains(grown.element))).toEqual([])
})

it('shows what a reply is about before its first words, and nothing of one that ended without any', async () => {
  const turn = reply([], { streaming: true })
  const item = await show(turn)
  expect(item.text()).toContain('Working on your request')

  const status = (name: string, args = {}): UIMessage => ({ id: 0, type: 'status', name, args })
  Object.assign(turn, { messages: [status('api_retry', { attempt: 1, max_retries: 3, seconds: 5 })] })
  await nextTick()
  expect(item.get('[role=status]').text()).toBe('Retry 1/3 in 5s…')
  Object.assign(turn, { messages: [status('constructor')] })
  await nextTick()
  expect(item.text()).toContain('Working on your request')

  Object.assign(turn, { streaming: false, messages: [text(1, '')] })
  await nextTick()
  expect(item.find('article').exists()).toBe(false)
})

it('offers to retry and to fork only what the pane allows and the server knows', async () => {
  const onRetryMessage = vi.fn()
  const props = { canRetryLatestAssistant: true, canForkAssistant: true, isLastMessage: true, onRetryMessage }
  const names = async (turn: ChatMessage, more = {}) => {
    const item = await show(turn, { ...props, inlineActions: true, ...more })
    return item.findAll('[data-slot=message-actions] button').map((button) => button.attributes('aria-label'))
  }
  expect(await names(reply([text(1)]))).toEqual(['Copy', 'Try again', 'Create fork'])
  expect(await names(reply([text(1)], { turnId: ' ' }))).toEqual(['Copy'])
  expect(await names(reply([text(1)], { __optimistic: true }))).toEqual(['Copy', 'Try again'])
  // An empty copy would take away what was copied before.
  expect(await names(reply([{ id: 1, type: 'error', content: 'No' }]))).toEqual(['Try again', 'Create fork'])
  expect(await names(reply([text(1)]), { inlineActions: false })).toEqual(['Copy', 'Try again', 'More'])

  const item = await show(reply([text(1)]), { ...props, inlineActions: true })
  await item.get('[aria-label="Try again"]').trigger('click')
  await item.get('[aria-label="Create fork"]').trigger('click')
  expect(onRetryMessage.mock.calls).toEqual([['t']])
  expect(item.emitted('forkMessage')).toEqual([['t']])
})

it.each<[block: UIMessage, text: string]>([
  [
    { id: 1, type: 'error', code: 'agent.provider_overloaded', content: 'secret' },
    'model provider is unavailable',
  ],
  [{ id: 1, type: 'error', code: 'no.such_code', content: 'secret' }, 'Something went wrong on the server'],
  [{ id: 1, type: 'error', content: 'The disk is full' }, 'The disk is full'],
  [{ id: 1, type: 'notice', name: 'agent.provider_overloaded', content: 'secret' }, 'model provider is'],
  [{ id: 1, type: 'notice', name: 'no.such_code', content: 'Slow today' }, 'Slow today'],
  [{ id: 1, type: 'command', content: 'Now using Sonnet' }, 'Quick actionNow using Sonnet'],
])('words %o', async (block, expected) => {
  const item = await show(reply([block]))
  expect(item.text()).toContain(expected)
  expect(item.text()).not.toContain('secret')
})

it('draws nothing for a kind of block that only a newer server knows', async () => {
  const chart = { id: 1, type: 'chart', attachments: [{ type: 'file', name: 'secret.txt' }] }
  const item = await show(reply([chart as never, text(2, 'Done.')]))
  const shown = item.get('article').text()
  expect([shown.includes('Done.'), shown.includes('secret')]).toEqual([true, false])
})

it('leads from a missing sign-in to the agents of the bot', async () => {
  const failed = reply([{ id: 1, type: 'error', code: 'external_runtime.auth_required' }])
  const item = await show(failed, { botName: ' ', botId: 'b1' })
  await item.get('button').trigger('click')
  await vi.waitFor(() => expect(item.router.currentRoute.value.fullPath).toBe('/bots/b1?tab=agents'))
  const withoutBot = (await show(failed)).findAll('[role=alert] button')
  expect(withoutBot.map((button) => button.text())).toEqual(['Report issue', 'Copy'])
})

it('names the place of a call only where there are several', async () => {
  const at = (id: number, kind: string, name = '') =>
    toolCall('read', { id, input: { path: `${id}.ts` }, execution_location: { kind, name } })
  const away = await show(reply([at(1, 'native'), text(2), at(3, 'remote', ' laptop ')]))
  expect(away.text()).toContain('· Cloud Computer')
  expect(away.text()).toContain('· laptop')
  expect((await show(reply([at(1, 'native'), text(2), at(3, 'native')]))).text()).not.toContain(
    'Cloud Computer',
  )
})

/** A pane with one message, whose edits are remembered. */
async function showInPane(message: ChatMessage) {
  let slot!: UserEditDraftSlot
  const edits: unknown[][] = []
  const pane = defineComponent({
    props: { drawing: { type: Number, default: 0 } },
    setup(props) {
      slot = provideUserEditDraft(() => null)
      const onEditMessage = (...edit: unknown[]) => edits.push(edit)
      return () => h(MessageItem, { key: props.drawing, message, canEditLatestUser: true, onEditMessage })
    },
  })
  const wrapper = mountInChat(pane, { props: {} })
  await nextTick()
  const press = async (label: string) => {
    await wrapper.get('.message-content').trigger('pointermove')
    await wrapper.get(`[aria-label="${label}"]`).trigger('click')
  }
  return { wrapper, press, edits, slot }
}

it('keeps an edit that is under way when the message is drawn anew', async () => {
  const { wrapper, press, edits, slot } = await showInPane(question())
  await press('Edit')
  await wrapper.get('textarea').setValue(' Why now? ')
  await wrapper.setProps({ drawing: 1 })
  await nextTick()
  expect(wrapper.get('textarea').element.value).toBe(' Why now? ')

  const save = { key: 'Enter', ctrlKey: true }
  await wrapper.get('textarea').trigger('keydown', { ...save, isComposing: true })
  expect(edits).toEqual([])
  await wrapper.get('textarea').trigger('keydown', save)
  expect(edits).toEqual([['t', 'Why now?']])
  expect(slot.value).toBeNull()
  expect(wrapper.find('textarea').exists()).toBe(false)

  // The pane returns the text of an edit that it could not start.
  slot.value = { turnId: 't', draft: 'Why now?' }
  await nextTick()
  expect(wrapper.get('textarea').element.value).toBe('Why now?')
})

it('leaves an editor by Escape alone, and never saves an empty text', async () => {
  const { wrapper, press, edits, slot } = await showInPane(question())
  const onEscape = vi.fn()
  document.body.addEventListener('keydown', onEscape)
  await press('Edit')
  await wrapper.get('textarea').setValue('  ')
  await wrapper.get('textarea').trigger('keydown', { key: 'Enter', metaKey: true })
  expect(slot.value).toEqual({ turnId: 't', draft: '  ' })
  onEscape.mockClear()
  await wrapper.get('textarea').trigger('keydown', { key: 'Escape' })
  document.body.removeEventListener('keydown', onEscape)
  expect([edits, slot.value, onEscape.mock.calls]).toEqual([[], null, []])
  expect(wrapper.text()).toContain('Why?')
})

it.each([
  ['with files', { attachments: [{ name: 'a' }] }],
  ['on its way', { __optimistic: true }],
  ['of somebody else', { isSelf: false }],
  ['without a turn', { turnId: undefined }],
])('lets nobody edit a message %s', async (_, fields) => {
  const item = await show(question(fields), { canEditLatestUser: true })
  await item.get('.message-content').trigger('pointermove')
  expect(item.find('[aria-label="Edit"]').exists()).toBe(false)
})

it('quotes what a message answers', async () => {
  const onReplyClick = vi.fn()
  const reference = { message_id: ' 12 ', sender: 'Mira', preview: '', attachments: [] }
  const image = { type: 'file', mime: 'Image/png', url: 'https://example.org/a.png' }
  const turn = question({ reply: { ...reference, attachments: [{ url: '/no' }, image] }, forward: {} })
  const item = await show(turn, { onReplyClick })
  expect(item.text()).toContain('Forwarded from message')
  expect(item.get('img').attributes('src')).toBe(image.url)
  const quote = item.findAll('button').find((button) => button.text().includes('Photo'))
  await quote?.trigger('click')
  expect(onReplyClick.mock.calls).toEqual([['12']])
  expect((await show(turn)).get('button').attributes('disabled')).toBeDefined()
})

it('tells the pane when another message takes its place', async () => {
  const item = await show(question())
  await item.setProps({ message: question({ id: 'u2' }) })
  expect(item.emitted('active')).toEqual([
    [false, { id: 'u', top: -48 }],
    [false, { id: 'u', top: 0 }],
    [false, { id: 'u2', top: -48 }],
  ])
})
