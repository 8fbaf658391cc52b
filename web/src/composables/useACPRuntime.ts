/*
 * Shows the state of a chat's agent and passes on the calls that start or change it. The store's
 * status, found by the target for a draft and by bot and session otherwise, is copied into
 * `runtime` if it fits the configured agent and path. The answers of calls land there too, unless
 * a newer request or another scope has overtaken them. The returned values derive from `runtime`,
 * apart from the flags for work under way.
 */
import type { RuntimeControls } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, ref, shallowReadonly, shallowRef, toValue, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import type { RuntimeAnswer } from '@/store/chat/draft-agents'
import type { ACPRuntimeStatus, ChatViewTarget } from '@/store/chat/types'
import { acpRuntimeMatchesConfiguration } from '@/utils/acp-runtime-matching'
import { createGeneration } from '@/utils/generation'
import { trimmedText } from '@/utils/records'

export interface ACPRuntimeOptions {
  target: MaybeRefOrGetter<ChatViewTarget>
  /** The target is a draft with a staged agent. */
  pending: MaybeRefOrGetter<boolean>
  /**
   * While this is false nothing is started, and the answer to a running request is dropped.
   */
  enabled: MaybeRefOrGetter<boolean>
  agentId: MaybeRefOrGetter<string>
  projectPath: MaybeRefOrGetter<string>
}

/** One chat's ACP agent: the options of a draft or the live runtime of a session, behind the same values and calls. */
export function useACPRuntime(options: ACPRuntimeOptions) {
  const chat = useChatStore()
  const enabled = computed(() => toValue(options.enabled))
  const isDraft = computed(() => toValue(options.pending))
  // A blank session id becomes null, which the calls below take as no session; a blank view id
  // becomes `chat`.
  const target = computed((): ChatViewTarget => {
    const { botId, sessionId, viewId } = toValue(options.target)
    return { botId: botId.trim(), sessionId: trimmedText(sessionId) || null, viewId: viewId.trim() || 'chat' }
  })
  // A string, because `target` is a new object each time: equal contents give an equal string and
  // don't reset anything.
  const scope = computed(() =>
    JSON.stringify([
      enabled.value,
      isDraft.value,
      target.value,
      toValue(options.agentId),
      toValue(options.projectPath),
    ]),
  )
  const matches = (status: ACPRuntimeStatus | null | undefined) =>
    acpRuntimeMatchesConfiguration(status, toValue(options.agentId), toValue(options.projectPath))

  const draft = computed(() =>
    enabled.value && isDraft.value ? chat.pendingExternalAgentStateFor(target.value) : undefined,
  )
  const key = computed(() =>
    enabled.value && !isDraft.value
      ? chat.acpRuntimeKey(target.value.botId, target.value.sessionId ?? '')
      : '',
  )
  // A status for another agent or path counts as none, so a changed configuration never shows the
  // old agent.
  const observed = computed(() => {
    const status = isDraft.value ? draft.value?.runtimeStatus : chat.acpRuntimeStatuses.get(key.value)
    return matches(status) ? status : undefined
  })

  // Not just a computed of `observed`, since answers are written here as well; the latest write
  // wins.
  const runtime = shallowRef(observed.value)
  const isPreparing = ref(false)
  // Two counts, as they end differently: a `setModel` during a preparation takes over which answer
  // is shown, but `isPreparing` stays up until the preparation itself is done.
  const requests = createGeneration()
  const preparations = createGeneration()
  // Reset synchronously, so that a request made by a watcher of the same change belongs to the new scope.
  watch(
    scope,
    () => {
      requests.advance()
      preparations.advance()
      // The preparation under way is no longer the last one, so it won't lower the flag itself.
      isPreparing.value = false
      // The watcher of `observed` isn't enough: if that stays undefined across the change, an
      // answer written here would remain.
      runtime.value = observed.value
    },
    { flush: 'sync' },
  )
  watch(observed, (status) => (runtime.value = status), { flush: 'sync' })

  /** Only the newest request of the present scope shows its answer, or reports its failure. */
  function beginRequest() {
    // The place is taken when the request begins, so a slow earlier answer can't replace a later
    // one.
    const isNewest = requests.supersede()
    const isCurrent = () => isNewest() && enabled.value
    return async (request: RuntimeAnswer | undefined): RuntimeAnswer => {
      try {
        const status = await request
        if (!isCurrent() || !matches(status)) return undefined
        runtime.value = status
        return status
      } catch (failure) {
        if (isCurrent()) throw failure
        return undefined
      }
    }
  }

  type Change<Where> = (value: string, where: Where) => RuntimeAnswer
  // Chooses between draft and session when called, not when built. With neither a draft nor a
  // session it does nothing and gives `undefined`.
  const change = (onDraft: Change<ChatViewTarget>, onSession: Change<string>) => (value: string) => {
    if (isDraft.value) return onDraft(value, target.value)
    return target.value.sessionId ? onSession(value, target.value.sessionId) : undefined
  }
  const changeModel = change(chat.setPendingACPModel, chat.setACPRuntimeModel)
  const changeMode = change(chat.setPendingACPMode, chat.setACPRuntimeMode)
  const changeReasoning = change(chat.setPendingACPReasoning, chat.setACPRuntimeReasoning)

  function start() {
    if (isDraft.value) return chat.ensurePendingACPRuntime(target.value)
    return target.value.sessionId ? chat.ensureACPRuntime(target.value.sessionId) : undefined
  }

  /** Starts the runtime, and switches it to the desired model if it offers that. */
  async function ensure(preparing = false, desiredModelId = ''): RuntimeAnswer {
    if (!enabled.value) return undefined
    // Both steps below share this one place, so a newer request in between overtakes the model
    // change too.
    const adopt = beginRequest()
    const isLastPreparation = preparing ? preparations.supersede() : undefined
    if (preparing) isPreparing.value = true
    try {
      const status = await adopt(start())
      const desired = desiredModelId.trim()
      // An overtaken start gives no status, so nothing counts as offered and no change is sent to
      // the session that is shown by now.
      const isOffered = !!desired && status?.models?.available_models?.some(({ id }) => id.trim() === desired)
      // With `small` running and `large` desired and offered it goes on to the switch; with
      // `small` desired it is done.
      if (!isOffered || trimmedText(status?.models?.current_model_id) === desired) return status
      // The `await` keeps `finally` from running before the switch is answered; without it
      // `isPreparing` would fall too early.
      return await adopt(changeModel(desired))
    } finally {
      // Undefined for a call that isn't a preparation, which leaves the flag to the one that
      // raised it.
      if (isLastPreparation?.()) isPreparing.value = false
    }
  }

  // Modes with a blank id are left out, since they couldn't be chosen by id.
  const modes = computed(() =>
    (runtime.value?.modes?.available_modes ?? []).filter(({ id }) => trimmedText(id)),
  )
  const currentModeId = computed(() => runtime.value?.modes?.current_mode_id ?? '')
  const availableCommands = computed(() => runtime.value?.available_commands ?? [])

  // Puts the commands and modes into the shape of `RuntimeControls`; the three capabilities are
  // always false here.
  const controls = computed((): RuntimeControls => ({
    session_id: runtime.value?.session_id,
    commands: availableCommands.value.map((command) => ({ ...command, kind: 'turn' })),
    modes: {
      kind: 'session',
      available_modes: modes.value,
      current_mode_id: currentModeId.value,
      supported: runtime.value?.modes?.supported ?? false,
    },
    capabilities: { permission_modes: false, compact: false, plan_mode: false },
  }))

  return {
    runtime: shallowReadonly(runtime),
    models: computed(() => runtime.value?.models?.available_models ?? []),
    currentModelId: computed(() => runtime.value?.models?.current_model_id ?? ''),
    modes,
    currentModeId,
    reasoningEfforts: computed(() => runtime.value?.reasoning?.available_efforts ?? []),
    currentReasoningEffort: computed(() => runtime.value?.reasoning?.current_effort ?? ''),
    availableCommands,
    controls,
    isEnsuring: computed(() =>
      isDraft.value ? !!draft.value?.ensuring : chat.acpRuntimePending.has(key.value),
    ),
    isPreparing: shallowReadonly(isPreparing),
    ensure,
    // `beginRequest()` is evaluated before the change is sent, so a change of scope that the
    // sending itself causes already makes this request stale.
    setModel: (modelId: string) => beginRequest()(changeModel(modelId)),
    setMode: (modeId: string) => beginRequest()(changeMode(modeId)),
    setReasoning: (effort: string) => beginRequest()(changeReasoning(effort)),
  }
}
