import { beforeEach, expect, it } from 'vitest'
import { ref } from 'vue'
import { createSessionList, type SessionList } from '../sessions/session-list'
import { type ChatTargets, createChatTargets } from './chat-targets'
import type { ExternalAgentInput, SessionSummary } from '../types'

const currentBotId = ref('bot')
const sessionId = ref<string | null>(null)
const staged = new Map<string, ExternalAgentInput>()
let list: SessionList
let targets: ChatTargets

beforeEach(() => {
  staged.clear()
  sessionId.value = null
  list = createSessionList({ currentBotId, sessionId, messages: ref([]) })
  targets = createChatTargets({
    views: {
      // The spread comes last, so a `sessionId` of null in the target wins over the selected
      // session and asks for a draft. A target that leaves it out follows the ref.
      normalizeTarget: (target) => ({ botId: 'bot', viewId: 'tab', sessionId: sessionId.value, ...target }),
    },
    sessions: list,
    drafts: {
      // A view with nothing staged gives undefined, which makes its draft a native one. The
      // metadata repeats the agent's id, so a test can see that it was passed on.
      pendingExternalAgentStateFor({ viewId = '' } = {}) {
        const input = staged.get(viewId)
        return input && { input, metadata: { agent: input.agentId }, runtimeStatus: null, ensuring: false }
      },
    },
  })
})

// The first row is a session whose summary was never remembered: it is read-only until more is
// known. The spaces and the capital in ` Local ` must not matter. The `telegram` row shows that a
// session can be read-only and still be forked.
it.each<[Partial<SessionSummary> | undefined, string, boolean, boolean, boolean]>([
  // what is known of it, its runtime, an external agent, read-only, forkable
  [undefined, 'unknown', false, true, false],
  [{}, 'model', false, false, false],
  [{ type: 'chat', channel_type: ' Local ' }, 'model', false, false, true],
  [{ type: 'chat', channel_type: 'telegram' }, 'model', false, true, true],
  [{ type: 'schedule' }, 'model', false, true, false],
  [{ type: 'acp_agent' }, 'acp_agent', true, false, false],
  [{ type: 'chat', runtime_type: 'codex' }, 'codex', true, false, true],
])(
  'tells how a session of %j is to be treated',
  (summary, runtimeType, isExternalAgent, readOnly, canFork) => {
    if (summary) list.rememberSession({ id: 'a', ...summary })
    const target = { sessionId: 'a' }
    expect(targets.targetFor(target)).toMatchObject({ kind: 'session', runtimeType, isExternalAgent })
    expect([targets.readOnlyFor(target), targets.canForkFor(target)]).toEqual([readOnly, canFork])
  },
)

it('tells a draft by the agent that is chosen for it', () => {
  staged.set('codex', { agentId: 'a', runtime: 'codex' })
  staged.set('acp', { agentId: 'b', runtime: 'acp' })
  // `tab` has nothing staged and serves as the native draft beside the two with an agent.
  const drafts = ['tab', 'codex', 'acp'].map((viewId) => targets.targetFor({ viewId, sessionId: null }))
  expect(drafts.map(({ kind, runtimeType, metadata }) => [kind, runtimeType, metadata])).toEqual([
    ['draft-native', 'model', {}],
    ['draft-external-agent', 'codex', { agent: 'a' }],
    ['draft-external-agent', 'acp_agent', { agent: 'b' }],
  ])
  expect(targets.readOnlyFor({ sessionId: null })).toBe(false)
})

it('reads the metadata of the runtime over that of the session', () => {
  // `mode` is in both records and the runtime's value wins, while `kept` is only in the session's
  // and survives.
  list.rememberSession({ id: 'a', metadata: { kept: 1, mode: 'old' }, runtime_metadata: { mode: 'new' } })
  expect(targets.targetFor({ sessionId: 'a' }).metadata).toEqual({ kept: 1, mode: 'new' })
})

it('follows the focused view', () => {
  expect(targets.targetFor().kind).toBe('draft-native')
  // The selection can run ahead of the list: until the summary is remembered, the target has an id
  // but a null `session`. The same `targets` then finds it, since nothing is cached.
  sessionId.value = 'a'
  expect(targets.targetFor().session).toBeNull()
  list.rememberSession({ id: 'a', title: 'known' })
  expect(targets.targetFor().session?.title).toBe('known')
})
