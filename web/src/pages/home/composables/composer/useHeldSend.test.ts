import { expect, it, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { useHeldSend } from './useHeldSend'

vi.mock('vue-i18n', () => ({ useI18n: () => ({ t: (key: string) => key }) }))

/** A composer in which "hello" was entered while its model was still being looked up. `behind` takes its place. */
async function entered(behind = '') {
  const sent: string[] = []
  const pane = reactive({
    target: { botId: 'mira', sessionId: null as string | null, viewId: 'tab' },
    firstSend: undefined,
  })
  const composer = reactive({
    text: 'hello',
    typed: 'hello',
    isSendHeld: false,
    isAwaitingFirstSend: false,
    get isStanding(): boolean {
      return this.isSendHeld || this.isAwaitingFirstSend
    },
  })
  const send = reactive({
    button: { busy: false },
    reason: 'common.loading',
    async handleSend() {
      if (send.reason || !composer.text) return
      sent.push(composer.text)
      composer.text = sent.length === 1 ? behind : ''
    },
  })
  const { submit } = useHeldSend({ pane, composer, send } as unknown as Parameters<typeof useHeldSend>[0])
  submit()
  await nextTick()
  expect([sent, composer.isSendHeld]).toEqual([[], true])
  return { pane, composer, send, sent, submit }
}
type Scene = Awaited<ReturnType<typeof entered>>

it.each<[string, (scene: Scene) => unknown, string[]]>([
  ['it can go out', ({ send }) => (send.reason = ''), ['hello']],
  ['something else is missing', ({ send }) => (send.reason = 'chat.composer.selectModel'), []],
  [
    'the tab shows another chat',
    ({ pane, send }) => {
      pane.target = { ...pane.target, sessionId: 'other' }
      send.reason = ''
    },
    [],
  ],
  [
    'another text came back before it',
    ({ composer, send }) => {
      composer.text = 'lost\n\nhello'
      send.reason = ''
    },
    [],
  ],
])('ends the wait of an Enter when %s', async (_, change, expected) => {
  const scene = await entered()
  change(scene)
  await nextTick()
  expect([scene.sent, scene.composer.isSendHeld]).toEqual([expected, false])
})

it.each([
  ['next', ['hello', 'next']],
  ['next and more', ['hello']],
])('sends what was entered behind a waiting message, unless it was changed: %s', async (behind, expected) => {
  const { composer, send, sent, submit } = await entered(behind)
  composer.typed = 'next'
  submit()
  send.reason = ''
  await nextTick()
  await nextTick()
  expect(sent).toEqual(expected)
})
