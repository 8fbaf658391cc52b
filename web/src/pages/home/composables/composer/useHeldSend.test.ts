import { expect, it, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { useHeldSend } from './useHeldSend'

const store = vi.hoisted(() => ({ chat: {} as object }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))

/** A composer in which "hello" and the texts `behind` it were entered while its model was still being looked up. */
async function entered(...behind: string[]) {
  const sent: string[] = []
  const chat = reactive({ draftPromoted: null as object | null })
  store.chat = chat
  const target = { botId: 'mira', sessionId: null as string | null, viewId: 'tab' }
  const pane = reactive({ target, isActive: true })
  const waiting = ['hello', ...behind]
  const composer = reactive({
    isSendHeld: false,
    get isTextWaiting(): boolean {
      return this.isSendHeld
    },
    enterAfterWaiting: vi.fn(),
    takeBackEntered() {
      waiting.length = 0
      composer.isSendHeld = false
    },
  })
  const send = reactive({
    button: { busy: false },
    reason: 'common.loading',
    get isShortWait(): boolean {
      return this.reason === 'common.loading'
    },
    async handleSend() {
      if (send.reason) return
      sent.push(waiting.shift()!)
      // The composer moves the next text up.
      if (waiting.length > 0) void Promise.resolve().then(() => (composer.isSendHeld = true))
    },
  })
  const { submit } = useHeldSend({ pane, composer, send } as unknown as Parameters<typeof useHeldSend>[0])
  submit()
  await nextTick()
  expect([sent, composer.isSendHeld]).toEqual([[], true])
  return { chat, pane, composer, send, sent, submit }
}
type Scene = Awaited<ReturnType<typeof entered>>

const showSession = ({ pane, send }: Scene) => {
  pane.target = { ...pane.target, sessionId: 'made' }
  send.reason = ''
}

it.each<[string, (scene: Scene) => unknown, string[]]>([
  ['it can go out', ({ send }) => (send.reason = ''), ['hello']],
  ['something else is missing', ({ send }) => (send.reason = 'chat.composer.selectModel'), []],
  ['the tab shows another chat', showSession, []],
  [
    'its new chat has become a session',
    (scene) => {
      scene.chat.draftPromoted = { botId: 'mira', viewId: 'tab', sessionId: 'made' }
      showSession(scene)
    },
    ['hello'],
  ],
])('ends the wait of an Enter when %s', async (_, change, expected) => {
  const scene = await entered()
  change(scene)
  await nextTick()
  expect([scene.sent, scene.composer.isSendHeld]).toEqual([expected, false])
})

it('holds an Enter while another pane is the active one', async () => {
  const { pane, composer, send, sent } = await entered()
  pane.isActive = false
  send.reason = ''
  await nextTick()
  expect([sent, composer.isSendHeld]).toEqual([[], true])
  pane.isActive = true
  await nextTick()
  expect([sent, composer.isSendHeld]).toEqual([['hello'], false])
})

it('sends what was entered behind a waiting message after it', async () => {
  const { composer, send, sent, submit } = await entered('next', 'last')
  submit()
  expect(composer.enterAfterWaiting).toHaveBeenCalledOnce()
  send.reason = ''
  await vi.waitFor(() => expect(sent).toEqual(['hello', 'next', 'last']))
})
