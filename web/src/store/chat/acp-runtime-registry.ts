/** The last known state of every ACP session's runtime. A late answer never overwrites a newer choice. */
import { shallowReadonly, shallowRef } from 'vue'
import type * as chatApi from '@/composables/api/useChat.chat-api'
import { createGeneration, type Generation } from '@/utils/generation'
import { requireACPChoice } from './external-agent-input'
import type { RuntimeAnswer } from './draft-agents'
import type { ACPRuntimeStatus, ChatSelection } from './types'

export type ACPRuntimeTransport = Pick<
  typeof chatApi,
  'ensureACPRuntime' | 'setACPRuntimeModel' | 'setACPRuntimeMode' | 'setACPRuntimeReasoning'
>

export interface ACPRuntimeRegistryDeps {
  selection: Pick<ChatSelection, 'currentBotId' | 'sessionId'>
  transport: ACPRuntimeTransport
}

/**
 * Gives an empty key when either id is missing. `requiredKey` turns that into an error, while
 * clearing a status just returns.
 */
const acpRuntimeKey = (botId: string, sessionId: string) =>
  botId && sessionId ? `${botId}:${sessionId}` : ''

function requiredKey(botId: string, sessionId: string) {
  const key = acpRuntimeKey(botId, sessionId)
  if (!key) throw new Error('ACP session is not selected')
  return key
}

/**
 * Builds a new map, because a shallow ref reacts to a new value and not to a change inside the old
 * one. Undefined removes the entry.
 */
function withEntry<Value>(map: ReadonlyMap<string, Value>, key: string, value: Value | undefined) {
  const next = new Map(map)
  if (value === undefined) next.delete(key)
  else next.set(key, value)
  return next
}

/**
 * Keeps a status, a running start and a version for each session key. A request takes a check from
 * the version when it begins and stores its answer only if that check still passes at the end.
 */
export function createACPRuntimeRegistry({ selection, transport }: ACPRuntimeRegistryDeps) {
  const statuses = shallowRef<ReadonlyMap<string, ACPRuntimeStatus>>(new Map())
  const pending = shallowRef<ReadonlyMap<string, true>>(new Map())
  const starts = new Map<string, RuntimeAnswer>()
  const versions = new Map<string, Generation>()

  function versionOf(key: string) {
    const version = versions.get(key) ?? createGeneration()
    versions.set(key, version)
    return version
  }

  function store(key: string, status: ACPRuntimeStatus | undefined) {
    statuses.value = withEntry(statuses.value, key, status)
  }

  function forgetStart(key: string) {
    starts.delete(key)
    pending.value = withEntry(pending.value, key, undefined)
  }

  async function ensureFor(botId: string, sessionId: string): RuntimeAnswer {
    const key = requiredKey(botId, sessionId)
    // Callers that ask while a start is running share its promise, so one session doesn't start
    // twice.
    const running = starts.get(key)
    if (running) return running
    const isCurrent = versionOf(key).begin()
    const start: RuntimeAnswer = transport
      .ensureACPRuntime(botId, sessionId)
      .then((status) => {
        if (isCurrent()) store(key, status)
        // An outdated answer isn't stored. Its caller gets the latest known status instead, or
        // undefined if there is none.
        return statuses.value.get(key)
      })
      .finally(() => {
        // A refresh may have put a newer start under this key. An older one that settles late must
        // not remove it or its pending mark.
        if (starts.get(key) === start) forgetStart(key)
      })
    starts.set(key, start)
    pending.value = withEntry(pending.value, key, true)
    return start
  }

  const selected = (sessionId?: string) =>
    [selection.currentBotId.value ?? '', sessionId || selection.sessionId.value || ''] as const

  const changing =
    (
      what: Parameters<typeof requireACPChoice>[0],
      send: (botId: string, sessionId: string, value: string) => RuntimeAnswer,
    ) =>
    async (value: string, ofSession?: string): RuntimeAnswer => {
      const choice = requireACPChoice(what, value)
      // Read once before the request, so the answer is filed under the right session even if the
      // user switches meanwhile.
      const [botId, sessionId] = selected(ofSession)
      const key = requiredKey(botId, sessionId)
      const version = versionOf(key)
      // If model A is chosen and then B, and B answers first, A's late answer fails this check and
      // A's caller receives B's status.
      const isCurrent = version.supersede()
      try {
        const status = await send(botId, sessionId, choice)
        if (isCurrent()) store(key, status)
        return statuses.value.get(key)
      } finally {
        // A start that began meanwhile may still answer with the state before the change.
        if (isCurrent()) version.advance()
      }
    }

  return {
    acpRuntimeStatuses: shallowReadonly(statuses),
    acpRuntimePending: shallowReadonly(pending),
    acpRuntimeKey,
    clearACPRuntimeStatus(botId: string, sessionId: string) {
      const key = acpRuntimeKey(botId, sessionId)
      if (!key) return
      // Outdates a request that is still running, which could otherwise bring the cleared status
      // back.
      versionOf(key).advance()
      forgetStart(key)
      store(key, undefined)
    },
    async refreshACPRuntimeFor(botId: string, sessionId: string): RuntimeAnswer {
      const key = requiredKey(botId, sessionId)
      // Without this, `ensureFor` would hand back the running start instead of asking again. The
      // old status stays visible until the new answer arrives.
      starts.delete(key)
      versionOf(key).advance()
      return ensureFor(botId, sessionId)
    },
    ensureACPRuntime: (sessionId?: string) => ensureFor(...selected(sessionId)),
    setACPRuntimeModel: changing('model', transport.setACPRuntimeModel),
    setACPRuntimeMode: changing('mode', transport.setACPRuntimeMode),
    setACPRuntimeReasoning: changing('reasoning effort', transport.setACPRuntimeReasoning),

    resetExternalAgentRuntimeRegistry() {
      // Running requests hold on to their version objects, so these must advance before the map
      // lets go of them. Clearing alone would leave the old checks passing.
      for (const version of versions.values()) version.advance()
      versions.clear()
      starts.clear()
      statuses.value = new Map()
      pending.value = new Map()
    },
  }
}
