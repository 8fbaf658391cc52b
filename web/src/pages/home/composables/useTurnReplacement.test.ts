/*
 * Runs the composable against a mocked chat store and hand-made dependencies, to see where a
 * refused retry or edit ends up. The store's promises are settled by the test or delayed by a
 * tick, so the pane can change while a request is under way.
 */
import { expect, it, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import type { SendMessageResult } from '@/store/chat/types'
import { type TurnReplacementDeps, useTurnReplacement } from './useTurnReplacement'

/**
 * Mocks are hoisted above the imports, so the object they read must be too. Each test replaces
 * `chat` before it calls the composable, which asks for the store then.
 */
const store = vi.hoisted(() => ({ chat: {} }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))

it('keeps the reason of a failed retry for its own chat when the tab shows another one', async () => {
  let fail = (_result: SendMessageResult) => {}
  const rememberUnsentInput = vi.fn()
  store.chat = {
    currentBotId: 'mira',
    // Hands the resolver to the test. It is set as soon as `retry` has called the store, before
    // `fail` is used.
    retryLatestAssistant: () => new Promise((resolve) => (fail = resolve)),
    rememberUnsentInput,
  }
  const target = { botId: 'mira', sessionId: 'tides', viewId: 'tab' }
  const pane = reactive({ target, messages: [] })
  const composer = { scope: 'mira:tab', clearError() {}, setErrorMessage: vi.fn() }
  const deps = {
    pane,
    composer,
    transcript: { latestUserMessage() {} },
    captureChoices: () => ({ finish() {} }),
    isConfigPending: () => false,
  } as unknown as TurnReplacementDeps
  // The scope gives `onScopeDispose` something to attach to outside a component.
  const { retry } = effectScope().run(() => useTurnReplacement(deps))!
  const refused: SendMessageResult = { ok: false, stage: 'startup', error: 'Too many requests' }

  const shown = retry('turn')
  fail(refused)
  await shown
  expect(composer.setErrorMessage).toHaveBeenCalledExactlyOnceWith(refused, 'Too many requests')

  const left = retry('turn')
  // The pane moves on while the retry runs. The composer's count must stay at the one call from
  // above, and the error goes to "tides".
  pane.target = { ...target, sessionId: 'harbour' }
  fail(refused)
  await left
  expect(composer.setErrorMessage).toHaveBeenCalledOnce()
  expect(rememberUnsentInput).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ sessionId: 'tides', error: 'Too many requests', restoreInput: '' }),
  )
})

// Columns after the name: the composer's text, whether the pane is active, and the expected
// `isFound`. Either some text or an inactive pane makes it true.
it.each([
  ['has the focus again after a refusal', '', true, false],
  ['leaves it to a message that was begun meanwhile', 'And', true, true],
  ['leaves it to another tab', '', false, true],
])('an edit %s', async (_case, text, isActive, isFound) => {
  const refused: SendMessageResult = {
    ok: false,
    stage: 'startup',
    error: 'Too busy',
    isInputRemembered: true,
  }
  store.chat = {
    currentBotId: 'mira',
    async editLatestUser(_turnId: string, _text: string, { reopenEditor }: { reopenEditor: () => boolean }) {
      // Puts the refusal after the synchronous part of `edit`, as a slow server would.
      await Promise.resolve()
      reopenEditor()
      return refused
    },
  }
  const transcript = { latestUserMessage() {}, editDraft: null }
  const deps = {
    pane: { target: { botId: 'mira', sessionId: 'tides', viewId: 'tab' }, isActive, messages: [] },
    composer: { clearError() {}, text },
    transcript,
    captureChoices: () => ({ finish() {} }),
    isConfigPending: () => false,
  } as unknown as TurnReplacementDeps
  const { edit } = effectScope().run(() => useTurnReplacement(deps))!
  await edit('turn', 'High tide at noon')
  expect(transcript.editDraft).toMatchObject({ draft: 'High tide at noon', isFound })
})
