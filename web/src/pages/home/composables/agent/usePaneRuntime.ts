/** What the runtime of a pane's external agent offers, and how its permission mode and plan mode are changed. */
import { computed, proxyRefs, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { type RuntimeModeKind, useRuntimeControls } from '@/composables/api/useRuntimeControls'
import { useCatalogLookup } from '@/composables/useCatalogLookup'
import { UserFacingError } from '@/lib/api-error'
import { useChatStore } from '@/store/chat-list'
import { useWorkdirsStore } from '@/store/workdirs'
import { localizeRuntimeControls } from '@/utils/runtime-presentation'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import { currentPaneCommandScope } from '../commands/command-scope'
import type { PaneAgent } from './usePaneAgent'

export interface PaneRuntimeDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
  /** The permission modes that the selected model cannot use. */
  unavailableModes: () => readonly string[]
}

export type PaneRuntime = ReturnType<typeof usePaneRuntime>

export function usePaneRuntime({ pane, composer, agent, unavailableModes }: PaneRuntimeDeps) {
  const { t } = useI18n()
  const lookup = useCatalogLookup()
  const chat = useChatStore()
  const workdirs = useWorkdirsStore()

  // A draft is a chat whose external agent is picked but which has no session yet. The two kinds
  // get their controls from different places: an ACP draft from `agent.acp`, a direct draft from
  // `server`.
  const isACPDraft = () => agent.activeIsPendingExternalAgent && agent.activeUsesACPRuntime
  const isDirectDraft = () => agent.activeIsPendingExternalAgent && agent.activeUsesDirectRuntime
  const server = useRuntimeControls({
    botId: () => pane.botId,
    sessionId: () => pane.sessionId,
    visible: () => pane.isVisible && agent.activeUsesExternalAgentComposer,
    // Without a session the server needs the agent and workdir to know whose controls are meant.
    // Both are empty for an ACP draft and once a session exists.
    draftAgentId: () => (isDirectDraft() ? agent.activeBotAgentID : ''),
    draftWorkdirId: () =>
      isDirectDraft() ? workdirs.sessionWorkdirIdFor(pane.botId, { externalAgent: true }) : '',
  })

  const rawRuntimeControlSnapshot = computed(() =>
    isACPDraft() ? agent.acp.controls : server.controls.value,
  )
  const snapshot = computed(() => localizeRuntimeControls(rawRuntimeControlSnapshot.value, lookup))
  /** A draft has no session, so it only offers commands that are sent as a message, which makes one. */
  const composerRuntimeCommands = computed(() =>
    (snapshot.value?.commands ?? []).filter(({ kind }) => kind === 'turn' || !isDirectDraft()),
  )
  const runtimeModes = computed(() => snapshot.value?.modes?.available_modes ?? [])
  // The mode staged for a draft wins over the one the runtime reports. An empty staged mode falls
  // through, and the result is '' when neither is known.
  const currentRuntimeModeId = computed(
    () => agent.stagedInput?.permissionMode || snapshot.value?.modes?.current_mode_id || '',
  )

  /** Identifies chat and agent of a request, so that a late answer stays out of the chat that is shown by then. */
  const runtimeModeScope = computed(() => JSON.stringify([pane.target, agent.activeBotAgentID]))
  // Scope of the mode request that is under way, '' when there is none. It is compared with the
  // scope on screen, so a slow request disables the mode buttons of its own chat and not those of
  // another one opened meanwhile.
  const requestScope = ref('')
  const runtimeModeChanging = computed(() => requestScope.value === runtimeModeScope.value)
  const runtimeModeDisabled = computed(
    () =>
      pane.readOnly ||
      pane.streaming ||
      pane.creatingSession ||
      pane.loadingMessages ||
      agent.agentChanging ||
      runtimeModeChanging.value,
  )

  const planModeSupported = computed(() => snapshot.value?.capabilities?.plan_mode === true)
  // `??` lets a staged `false` count as a choice: with `planMode` false and the snapshot at
  // 'plan', plan mode is off. Only an unset choice falls back to the snapshot.
  const planModeEnabled = computed(
    () =>
      planModeSupported.value &&
      (agent.stagedInput?.planMode ?? snapshot.value?.plan_mode?.current_mode_id === 'plan'),
  )

  // Applies a mode before there is a session. ACP permission modes go to `agent.acp`; other
  // choices are checked against the snapshot and then kept in the chat store.
  async function setDraftMode(modeId: string, kind: RuntimeModeKind) {
    if (kind === 'permission' && agent.activeUsesACPRuntime) {
      await agent.acp.setMode(modeId)
      return
    }
    const offered = kind === 'plan' ? snapshot.value?.plan_mode?.available_modes : runtimeModes.value
    // Also throws while no snapshot has arrived, as nothing is offered then.
    if (!offered?.some(({ id }) => id === modeId)) {
      throw new UserFacingError(t('errors.runtime_control.mode_unavailable'))
    }
    chat.setPendingRuntimeMode(modeId, pane.target, kind)
  }

  // Rejects when the mode can't be applied. `changeMode` turns that into a composer error; whoever
  // calls this directly has to handle it.
  async function setRuntimeMode(modeId: string, kind: RuntimeModeKind = 'permission') {
    const scope = runtimeModeScope.value
    requestScope.value = scope
    try {
      await (agent.activeIsPendingExternalAgent ? setDraftMode(modeId, kind) : server.setMode(modeId, kind))
    } finally {
      // Frees the slot only if it is still this request's. A request from another chat may have
      // taken it over, and must stay marked as changing.
      if (requestScope.value === scope) requestScope.value = ''
    }
  }

  // Scope is taken before the await, since the pane may have moved on to another chat when the
  // failure arrives. The error is then dropped, or it would show up under the wrong conversation.
  async function changeMode(modeId: string, kind: RuntimeModeKind, failureKey: string) {
    const scope = runtimeModeScope.value
    composer.clearError()
    try {
      await setRuntimeMode(modeId, kind)
    } catch (failure) {
      if (scope === runtimeModeScope.value) composer.setError(failure, t(failureKey))
    }
  }

  const isModeUnavailable = (modeId: string) => unavailableModes().includes(modeId)

  // `proxyRefs` unwraps the top level only, so `server` is wrapped separately; otherwise its refs
  // would still need `.value` where they are read.
  return proxyRefs({
    rawRuntimeControlSnapshot,
    runtimeControlSnapshot: snapshot,
    composerRuntimeCommands,
    runtimeModes,
    currentRuntimeModeId,
    runtimeModeLabel: computed(() =>
      t(snapshot.value?.modes?.kind === 'permission' ? 'chat.permissionMode' : 'chat.sessionMode'),
    ),
    appliesModeOnNextTurn: computed(() => snapshot.value?.modes?.apply_on_next_turn === true),
    runtimeModeScope,
    runtimeModeChanging,
    runtimeModeDisabled,
    isModeUnavailable,
    planModeSupported,
    planModeEnabled,
    server: proxyRefs(server),

    setRuntimeMode,
    async togglePlanMode() {
      if (!planModeSupported.value || runtimeModeDisabled.value) return
      // An earlier command's outcome would otherwise stay in the panel beside the changed mode.
      chat.clearCommandEvent(currentPaneCommandScope(pane, composer))
      await changeMode(planModeEnabled.value ? 'default' : 'plan', 'plan', 'chat.planMode.changeFailed')
    },
    // Ignores an empty id, the mode already in use and a mode the selected model can't use. With
    // 'default' active, picking 'default' sends no request.
    async onRuntimeModeSelected(modeId: string) {
      const isChange = modeId !== '' && modeId !== currentRuntimeModeId.value
      if (!isChange || runtimeModeDisabled.value || isModeUnavailable(modeId)) return
      await changeMode(modeId, 'permission', 'chat.modeSwitchFailed')
    },
  })
}
