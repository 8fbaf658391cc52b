/*
 * Checks that a picked skill survives when its draft becomes a session, and is dropped when
 * another chat is shown. The store and query are mocked, and `show` replaces the pane's target,
 * then waits a tick so that the watcher has run.
 */
import { expect, it, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { useRequestedSkills, type RequestedSkillsDeps } from './useRequestedSkills'

/**
 * Hoisted because `vi.mock` factories are moved above the imports and refer to it.
 */
const store = vi.hoisted(() => ({ chat: {} as object }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))
vi.mock('@/lib/query', () => ({ useQuery: () => ({ data: {}, error: {}, isPending: {} }) }))

it('keeps a skill for the next message when its new chat becomes a session, but not for another chat', async () => {
  const chat = reactive({ draftPromoted: null as object | null })
  store.chat = chat
  const target = { botId: 'mira', sessionId: null as string | null, viewId: 'tab' }
  const pane = reactive({ botId: 'mira', sessionId: '', target })
  const composer = reactive({ skills: [], text: '/', focus: async () => {} })
  const deps = { pane, composer, agent: {}, clearCommandEvent() {} } as unknown as RequestedSkillsDeps
  const { addRequestedSkill } = useRequestedSkills(deps)
  const show = (sessionId: string) => {
    Object.assign(pane, { sessionId, target: { ...target, sessionId } })
    return nextTick()
  }

  await addRequestedSkill({ name: 'tides' })
  // Set before the target changes, since the watcher reads it to recognise the promoted draft.
  chat.draftPromoted = { botId: 'mira', viewId: 'tab', sessionId: 'made' }
  await show('made')
  expect(composer.skills).toMatchObject([{ name: 'tides' }])
  await show('other')
  expect(composer.skills).toEqual([])
})
