import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, effectScope, h, KeepAlive, nextTick, reactive, ref } from 'vue'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { useComposerPrefillStore } from '@/store/composer-prefill'
import type { ChatPane } from '../useChatPane'
import { useComposerPrefillResolver } from './useComposerPrefillResolver'
import { useOfferedPrompts } from './useOfferedPrompts'

beforeEach(() => {
  setActivePinia(createPinia())
})

const offer = (text: string, botId = 'mira') => useComposerPrefillStore().request(botId, text)

function openPane(typed = '') {
  const pane = reactive({
    botId: 'mira',
    isActive: true,
    composerReadOnly: false,
    loadingChats: false,
    isWelcome: true,
  })
  const [text, isShown] = [ref(typed), ref(true)]
  let prompts!: ReturnType<typeof useOfferedPrompts>
  const Pane = defineComponent(() => {
    prompts = useOfferedPrompts({
      pane: pane as ChatPane,
      text,
      focus: async () => {},
    })
    return () => null
  })
  const wrapper = mount(() => h(KeepAlive, () => (isShown.value ? h(Pane) : null)))
  return { pane, text, isShown, prompts, close: () => wrapper.unmount() }
}

it('replaces blanks and an earlier prompt without asking', async () => {
  const { text, prompts } = openPane(' ')
  expect(prompts.composerReplaceable).toBe(false)
  expect([await offer('one'), await offer('two')]).toEqual(['applied', 'applied'])
  expect([text.value, prompts.composerReplaceable]).toEqual(['two', true])
})

type Pane = ReturnType<typeof openPane>

it.each<[string, (pane: Pane) => unknown, string, string]>([
  ['a yes', ({ prompts }) => prompts.replaceDraftConfirm.answer(true), 'applied', 'prompt'],
  ['a no', ({ prompts }) => prompts.replaceDraftConfirm.answer(false), 'cancelled', 'mine'],
  ['another prompt', () => offer('other'), 'cancelled', 'mine'],
  ['the end of the pane', ({ close }) => close(), 'cancelled', 'mine'],
  ['a sign-out', () => notifyAuthSessionCleared('logout'), 'cancelled', 'mine'],
])("asks before it replaces the user's text, and settles on %s", async (_, end, outcome, left) => {
  const pane = openPane('mine')
  const offered = offer('prompt')
  await nextTick()
  expect(pane.prompts.replaceDraftConfirm.open).toBe(true)
  end(pane)
  expect([await offered, pane.text.value]).toEqual([outcome, left])
})

it('lets the newest prompt wait while the pane is hidden or of another bot', async () => {
  const { text, isShown } = openPane()
  const forAtlas = offer('for Atlas', 'atlas')
  await nextTick()
  isShown.value = false
  await flushPromises()
  const offered = offer('prompt')
  await flushPromises()
  expect([await forAtlas, text.value]).toEqual(['cancelled', ''])
  isShown.value = true
  expect([await offered, text.value]).toEqual(['applied', 'prompt'])
})

it('opens one new chat for a prompt that no pane can take', async () => {
  const [isReady, openDraftChat] = [ref(false), vi.fn()]
  const prefill = useComposerPrefillStore()
  effectScope().run(() =>
    useComposerPrefillResolver({
      pending: () => prefill.pending,
      currentBotId: () => 'mira',
      dockReady: () => isReady.value,
      activeChatWritable: () => false,
      openDraftChat,
    }),
  )
  void offer('prompt')
  for (const [ready, opened] of [
    [false, 0],
    [true, 1],
    [false, 1],
    [true, 1],
  ] as const) {
    isReady.value = ready
    await nextTick()
    expect(openDraftChat).toHaveBeenCalledTimes(opened)
  }
})
