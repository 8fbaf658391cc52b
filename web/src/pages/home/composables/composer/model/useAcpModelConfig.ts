/** An ACP agent keeps its model and effort itself: a choice is made on its runtime, and the composer follows that. */
import type { AcpOption } from '@tavro/sdk'
import { computed, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import type { SendMessageResult } from '@/store/chat/types'
import type { PaneAgent } from '../../agent/usePaneAgent'
import type { ComposerPair } from './useComposerPair'

/** The errors that say that the runtime no longer offers what the message asked for. */
const ACP_STALE_CONFIG_CODES = new Set<string | undefined>([
  'acp.model_unavailable',
  'acp.reasoning_effort_unavailable',
  'runtime_agent_command_stale',
])

export interface AcpModelConfigDeps {
  agent: Pick<PaneAgent, 'activeUsesACPRuntime' | 'activeACPAgentId' | 'acpOperationScope'> & {
    acp: Pick<PaneAgent['acp'], 'runtime' | 'isPreparing' | 'ensure' | 'setModel' | 'setReasoning'>
  }
  pair: Pick<ComposerPair, 'snapshot' | 'restore'>
  isVisible: () => boolean
  isMenuOpen: () => boolean
  /** Shows a failure. Returns a function that hides it again. */
  showError: (failure: unknown, fallback: string) => () => void
}

type Pair = ReturnType<ComposerPair['snapshot']>

/** The shown value while it is offered, else the runtime's own. */
function offeredOrCurrent(shown: string, offered: readonly AcpOption[] = [], current = '') {
  const isOffered = (value: string) => value !== '' && offered.some(({ id }) => id.trim() === value)
  return [shown.trim(), current.trim()].find(isOffered) ?? ''
}

export function useAcpModelConfig({ agent, pair, isVisible, isMenuOpen, showError }: AcpModelConfigDeps) {
  const { t } = useI18n()
  const { acp } = agent
  /** The configuration that is being changed. The pane may show another one by now. */
  const acpConfigChangeScope = ref('')

  async function whileChanging(work: (isSameScope: () => boolean) => Promise<void>) {
    const scope = agent.acpOperationScope
    acpConfigChangeScope.value = scope
    try {
      await work(() => agent.acpOperationScope === scope)
    } finally {
      if (acpConfigChangeScope.value === scope) acpConfigChangeScope.value = ''
    }
  }

  function reconcileACPComposerConfig() {
    if (!agent.activeUsesACPRuntime || !acp.runtime) return
    const { models, reasoning } = acp.runtime
    const shown = pair.snapshot()
    const modelId = models
      ? offeredOrCurrent(shown.modelId, models.available_models, models.current_model_id)
      : shown.modelId
    const effort = offeredOrCurrent(shown.effort, reasoning?.available_efforts, reasoning?.current_effort)
    const isReplaced = modelId !== shown.modelId || (!!reasoning && effort !== shown.effort)
    pair.restore({ modelId, effort, source: isReplaced ? 'session' : shown.source })
  }

  async function refreshACPComposerConfig() {
    if (!agent.activeUsesACPRuntime) return
    if (await acp.ensure(true, pair.snapshot().modelId)) reconcileACPComposerConfig()
  }

  /** Sends a choice, which the pair shows already, to the runtime, and undoes it if the runtime refuses. */
  async function apply(part: 'modelId' | 'effort', before: Pair) {
    const value = pair.snapshot()[part]
    if (!value.trim()) return pair.restore(before)
    await whileChanging(async (isSameScope) => {
      try {
        const status = await (part === 'modelId' ? acp.setModel(value) : acp.setReasoning(value))
        if (status && isSameScope()) reconcileACPComposerConfig()
      } catch (failure) {
        if (!isSameScope() || pair.snapshot()[part] !== value) return
        pair.restore(before)
        showError(failure, t(part === 'modelId' ? 'chat.modelSwitchFailed' : 'chat.reasoningSwitchFailed'))
      }
    })
  }

  async function refreshAfterSend({ ok, errorCode }: SendMessageResult) {
    if (ok || !agent.activeUsesACPRuntime || !ACP_STALE_CONFIG_CODES.has(errorCode)) return
    // The send's own failure is on screen, and says enough.
    await whileChanging(refreshACPComposerConfig).catch(() => {})
  }

  let takeBackFailure = () => {}
  async function refreshOrTell() {
    try {
      await refreshACPComposerConfig()
      takeBackFailure()
    } catch (failure) {
      takeBackFailure = showError(failure, t('chat.agentSwitchFailed'))
    }
  }
  const activeScope = () => (agent.activeUsesACPRuntime ? agent.acpOperationScope : '')

  watch(
    () => acp.runtime,
    () => {
      if (!acp.isPreparing) reconcileACPComposerConfig()
    },
    { immediate: true },
  )
  watch(
    () => (isVisible() && agent.activeACPAgentId ? activeScope() : ''),
    (scope) => scope && refreshOrTell(),
    { immediate: true },
  )
  watch(
    () => (isMenuOpen() ? activeScope() : ''),
    (scope) => scope && refreshOrTell(),
  )

  return {
    isChanging: computed(() => acpConfigChangeScope.value === agent.acpOperationScope),
    apply,
    refresh: refreshOrTell,
    refreshAfterSend,
  }
}
