/*
 * Reads the controls and the goal of an agent chat through two queries, and sends mode changes,
 * commands and goal actions the other way. The ids come in as refs or getters and feed the query
 * keys, the request paths and one shared `enabled` flag. The goal query depends on the controls
 * query: it runs only once the controls of a session report the goal capability. A poll refreshes
 * what is enabled while the chat is seen. After a mode change or a goal action, the matching query
 * is read again, provided that the chat is still the one the write was sent for.
 */
import {
  getBotsByBotIdAgentsByIdRuntimeControls,
  getBotsByBotIdSessionsBySessionIdRuntimeControls,
  getBotsByBotIdSessionsBySessionIdRuntimeControlsGoal,
  patchBotsByBotIdSessionsBySessionIdRuntimeControlsMode,
  postBotsByBotIdSessionsBySessionIdRuntimeControlsCommands,
  postBotsByBotIdSessionsBySessionIdRuntimeControlsGoal,
  type RuntimeCommandResult,
} from '@tavro/sdk'
import { useDocumentVisibility } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'
import { useVisiblePoll } from '../useVisiblePoll'

const POLL_MS = 3000

type Id = MaybeRefOrGetter<string | null | undefined>

export interface RuntimeControlsOptions {
  botId: Id
  sessionId: Id
  /** The pane shows the composer of an external agent. */
  visible: MaybeRefOrGetter<boolean>
  /** The agent and the working folder of a direct agent's chat that has no session yet. */
  draftAgentId?: Id
  draftWorkdirId?: Id
}

export type RuntimeModeKind = 'permission' | 'plan'

/** The modes, commands and goal of a chat with an external agent, kept up to date while it is seen. */
export function useRuntimeControls(options: RuntimeControlsOptions) {
  // A missing id becomes an empty string, so the checks below need only truthiness and the keys
  // hold only strings.
  const id = (source: Id) => computed(() => toValue(source) ?? '')
  const botId = id(options.botId)
  const sessionId = id(options.sessionId)
  const draftAgentId = id(options.draftAgentId)
  const draftWorkdirId = id(options.draftWorkdirId)
  const visibility = useDocumentVisibility()
  // A session or a draft agent is enough beside the bot. A hidden pane or browser tab turns off
  // both queries and the poll.
  const enabled = computed(
    () =>
      !!botId.value &&
      !!(sessionId.value || draftAgentId.value) &&
      toValue(options.visible) &&
      visibility.value === 'visible',
  )
  // Names the chat on screen, so that a write can tell whether it changed meanwhile. Bot b1 with
  // session s1 gives `b1:s1`; with no session, agent a1 and folder w1 give `b1:a1:w1`.
  const scope = computed(
    () => `${botId.value}:${sessionId.value || `${draftAgentId.value}:${draftWorkdirId.value}`}`,
  )
  const sessionPath = () => ({ bot_id: botId.value, session_id: sessionId.value })

  // Each query takes its ids together with its key, so an answer can only land in the entry it was asked for.
  const controlsQuery = useQuery(() => {
    const path = sessionPath()
    const agentPath = { bot_id: botId.value, id: draftAgentId.value }
    const query = { workdir_id: draftWorkdirId.value || undefined }
    return {
      key: ['runtime-controls', botId.value, sessionId.value, draftAgentId.value, draftWorkdirId.value],
      enabled: enabled.value,
      staleTime: 0,
      async query({ signal }) {
        // A session takes precedence over the draft agent. The choice rests on the captured
        // `path`, not on the refs, which may have moved on by the time the query runs.
        const request = path.session_id
          ? getBotsByBotIdSessionsBySessionIdRuntimeControls({ path, signal, throwOnError: true })
          : getBotsByBotIdAgentsByIdRuntimeControls({ path: agentPath, query, signal, throwOnError: true })
        return (await request).data
      },
    }
  })
  const controls = computed(() => controlsQuery.data.value)

  // The goal endpoint needs a session id, so a draft has no goal even if its agent supports goals.
  const hasGoals = computed(() => !!sessionId.value && controls.value?.capabilities?.goal === true)
  const goalsEnabled = computed(() => enabled.value && hasGoals.value)
  const goalQuery = useQuery(() => {
    const path = sessionPath()
    return {
      key: ['runtime-goal', botId.value, sessionId.value],
      enabled: goalsEnabled.value,
      staleTime: 0,
      query: async ({ signal }) =>
        (await getBotsByBotIdSessionsBySessionIdRuntimeControlsGoal({ path, signal, throwOnError: true }))
          .data,
    }
  })

  async function refresh() {
    // A query that is switched off puts `false` in the list, which `Promise.all` takes as already
    // settled.
    await Promise.all([enabled.value && controlsQuery.refetch(), goalsEnabled.value && goalQuery.refetch()])
  }
  // A poll joins a read that is under way: aborting that would leave a slow server without any answer.
  useVisiblePoll(
    () => Promise.all([controlsQuery.refresh(), goalsEnabled.value && goalQuery.refresh()]),
    POLL_MS,
    {
      enabled,
      immediateOnResume: false,
    },
  )

  return {
    controls,
    goal: computed(() => (goalsEnabled.value ? goalQuery.data.value?.goal : undefined)),
    goalError: computed(() => (goalsEnabled.value ? goalQuery.error.value : null)),
    refresh,

    async setMode(modeId: string, modeKind: RuntimeModeKind = 'permission') {
      // A mode is set on a session, so for a draft or an unseen chat this resolves without sending
      // anything.
      if (!enabled.value || !sessionId.value) return
      // Taken before the await, because the user may switch chats while the request is under way.
      const asked = scope.value
      await patchBotsByBotIdSessionsBySessionIdRuntimeControlsMode({
        path: sessionPath(),
        body: { mode_id: modeId, mode_kind: modeKind },
        throwOnError: true,
      })
      // `controlsQuery` follows the current ids, so after a switch this would read a chat that the
      // change did not touch.
      if (scope.value === asked) await controlsQuery.refetch()
    },

    async execute(command: string): Promise<RuntimeCommandResult> {
      const { data } = await postBotsByBotIdSessionsBySessionIdRuntimeControlsCommands({
        path: sessionPath(),
        body: { command },
        throwOnError: true,
      })
      // An answer without a body becomes an empty result. Neither query is read again here.
      return data ?? {}
    },

    async controlGoal(action: 'pause' | 'clear') {
      if (!sessionId.value) return
      const asked = scope.value
      await postBotsByBotIdSessionsBySessionIdRuntimeControlsGoal({
        path: sessionPath(),
        body: { action },
        throwOnError: true,
      })
      // The same check as in `setMode`, but only the goal is read again, not the controls.
      if (scope.value === asked) await goalQuery.refetch()
    },
  }
}
