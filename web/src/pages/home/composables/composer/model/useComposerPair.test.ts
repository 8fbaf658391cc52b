import type { BotSettings, SessionSummary } from '@tavro/sdk'
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, ref, shallowReactive, shallowRef } from 'vue'
import { externalCatalog, type RuntimeKind } from '@/composables/useAgentModelCatalog'
import { createComposerPairSync } from '@/store/chat/send/composer-pair-sync'
import type { ExternalAgentInput } from '@/store/chat/types'
import { composerPairDraftKey, readComposerPairDraft } from './composer-pair-draft'
import { type PairView, useComposerPair } from './useComposerPair'

const viewOf = (sessionId: string | null): PairView => ({
  botId: 'bot',
  sessionId,
  chosenAgent: shallowRef(),
  pairModelId: ref(''),
  pairEffort: ref(''),
  pairSource: ref('unset'),
  pairSync: createComposerPairSync(),
})

function start(given: Partial<typeof defaults> & { sessionId?: string } = {}) {
  const pane = shallowReactive({ ...defaults, ...given, view: viewOf(given.sessionId ?? null) })
  const server = {
    fetchSession: vi.fn(async (): Promise<SessionSummary> => pane.stored),
    fetchModelPreferenceSeed: vi.fn(async () => pane.seed),
    updateSessionModelPreference: vi.fn(async (..._request: string[]): Promise<SessionSummary> => ({
      id: 's',
    })),
  }
  const onConflict = vi.fn()
  const pair = effectScope().run(() =>
    useComposerPair({
      view: () => pane.view,
      isVisible: () => pane.isVisible,
      session: () => null,
      botSettings: () => pane.settings,
      platformModelId: () => 'platform',
      pinnedSubagentModelId: () => pane.pinned,
      runtimeKind: () => pane.kind,
      runtimeIdentity: () => pane.kind,
      draftAgent: () => pane.view.chosenAgent.value ?? pane.agent,
      directCatalog: () => externalCatalog({ configured_model_id: pane.configured }, ''),
      isPromotionPending: () => false,
      onConflict,
      server,
    }),
  )!
  return { pane, server, onConflict, pair, shown: () => Object.values(pair.snapshot()).join(' ') }
}

const defaults = {
  settings: { chat_model_id: 'bots-own', reasoning_effort: 'high' } as BotSettings,
  stored: { id: 's' } as SessionSummary,
  seed: { model_id: '', reasoning_effort: '' },
  kind: 'native' as RuntimeKind,
  pinned: '',
  configured: '',
  agent: undefined as ExternalAgentInput | undefined,
  isVisible: true,
}
const stored = {
  id: 's',
  preferred_chat_model_id: 'kept',
  preferred_reasoning_effort: 'low',
  model_preference_revision: '7',
}

beforeEach(() => localStorage.clear())

it.each([
  [{}, 'bots-own high default', ''],
  [{ settings: {} }, 'platform medium default', 'platform'],
  [{ seed: { model_id: 'recent', reasoning_effort: '' } }, 'recent high session', 'recent'],
  [{ sessionId: 's' }, 'bots-own high default', ''],
  [{ sessionId: 's', pinned: 'sub' }, 'sub high default', ''],
  [{ sessionId: 's', stored }, 'kept low session', 'kept'],
  [{ sessionId: 's', stored, kind: 'direct' as const, configured: 'agents-own' }, 'agents-own  default', ''],
  [{ sessionId: 's', stored, kind: 'acp' as const }, '  unset', ''],
])('shows and carries the right pair, case %#', async (given, shownPair, carriedModel) => {
  const { pair, shown } = start(given)
  await flushPromises()
  expect([shown(), pair.carried.value.modelId]).toEqual([shownPair, carriedModel])
})

it("prefers the device's choice for a new chat, unless it is damaged", async () => {
  localStorage.setItem(composerPairDraftKey('bot'), '{"model_id":"mine"}')
  const { shown, server } = start()
  expect(shown()).toBe('mine high user')
  expect(server.fetchModelPreferenceSeed).not.toHaveBeenCalled()
  localStorage.setItem(composerPairDraftKey('bot'), '{"model_id')
  expect(start().shown()).toBe('bots-own high default')
})

it('drops a suggestion that comes after the user has chosen', async () => {
  const { pair, shown } = start({ seed: { model_id: 'recent', reasoning_effort: 'low' } })
  pair.selectModel('mine')
  await pair.persist()
  await flushPromises()
  expect(shown()).toBe('mine high user')
  expect(readComposerPairDraft('bot')).toEqual({ model_id: 'mine', reasoning_effort: 'high' })
})

it('leaves the new chat beside it alone, until that is loaded again', async () => {
  const [chosen, other] = [start(), start()]
  await flushPromises()
  chosen.pair.selectModel('mine')
  await chosen.pair.persist()
  await flushPromises()
  expect([chosen.shown(), other.shown()]).toEqual(['mine high user', 'bots-own high default'])
  other.pane.isVisible = false
  await flushPromises()
  other.pane.isVisible = true
  await flushPromises()
  expect(other.shown()).toBe('mine high user')
})

it('sends what is shown while the session is still being read, and keeps it', async () => {
  const { pair, shown } = start({ sessionId: 's', stored })
  const send = pair.captureSend()
  send.begin()
  await flushPromises()
  expect(send.pair).toEqual({ modelId: 'bots-own', reasoningEffort: 'high' })
  expect(shown()).toBe('bots-own high user')
})

it('goes back to the stored pair after a conflict, and keeps the choice after any other failure', async () => {
  const { pair, server, shown, onConflict } = start({ sessionId: 's', stored })
  await flushPromises()
  server.updateSessionModelPreference.mockRejectedValueOnce({
    code: 'session.model_preference_conflict',
    args: {},
  })
  pair.selectModel('mine')
  await pair.persist()
  await flushPromises()
  expect(server.updateSessionModelPreference).toHaveBeenCalledWith('bot', 's', 'mine', 'low', '7')
  expect(shown()).toBe('kept low session')

  server.updateSessionModelPreference.mockRejectedValueOnce(new TypeError('offline'))
  pair.selectModel('mine')
  await pair.persist()
  await flushPromises()
  expect(pair.carried.value.modelId).toBe('mine')
  expect(onConflict).toHaveBeenCalledTimes(1)
})

it("keeps a direct agent's model and effort with the agent that is to answer the new chat", async () => {
  const { pane, pair } = start({ kind: 'direct', agent: { agentId: 'codex' } })
  pair.selectModel('quick')
  pair.setPair('quick', 'low', 'user')
  await pair.persist()
  const agent = pane.view.chosenAgent.value!
  expect(agent).toEqual({ agentId: 'codex', modelId: 'quick', reasoningEffort: 'low' })
  // As after a reload.
  expect(start({ kind: 'direct', agent }).shown()).toBe('quick low user')
})

it('starts over with another agent, and refuses a default that the agent has not got', async () => {
  const { pane, pair, shown } = start()
  pair.selectModel('mine')
  pane.kind = 'direct'
  await flushPromises()
  expect(pair.selectModel('')).toBe(false)
  expect(shown()).toBe('  unset')
})
