/** The choices for where a schedule runs, and the rules by which one choice empties or corrects others. */
import type { Model, Provider } from '@tavro/sdk'
import { computed, shallowRef, watch, watchEffect } from 'vue'
import { useI18n } from 'vue-i18n'
import { useACPProfilesQuery } from '@/composables/api/useAgents'
import { useBotAgentsQuery } from '@/composables/api/useBots'
import { useBotSettingsQuery } from '@/composables/api/useBotSettings'
import { useModelsQuery, useProvidersQuery } from '@/composables/api/useModels'
import { useCombinedReads } from '@/composables/useCombinedReads'
import { isAgentRuntimeType, normalizedRuntimeType } from '@/store/chat-list.utils'
import type { SessionSummary } from '@/store/chat/types'
import { useWorkdirsStore } from '@/store/workdirs'
import {
  isDirectBotAgentRuntime,
  normalizeAgentID,
  normalizeBotAgentRuntime,
} from '@/utils/bot-agent-runtimes'
import { botAgentName, botAgentProvider, isBotAgentEnabled, sessionAgentProvider } from '@/utils/bot-agents'
import { modelValueOf } from '@/utils/models'
import { effortOptionsOf, REASONING_EFFORT_DISABLE, reconcileStoredEffort } from '@/utils/reasoning-effort'
import { executionFormOf, type ScheduleExecutionForm } from './schedule-draft'
import { useAgentOffer } from './useAgentOffer'

/** Agents stand in the model picker as models of a made-up provider. */
const EXTERNAL_AGENT_PROVIDER_ID = '__external_agents__'
const EXTERNAL_AGENT_VALUE_PREFIX = 'agent:'

const NO_MODEL = { modelId: '', acpModelId: '', reasoningEffort: '' }
const NO_AGENT = { runtimeType: '', botAgentId: '', acpAgentId: '' }

export function useScheduleExecution(botId: () => string, getForm: () => ScheduleExecutionForm) {
  const { t } = useI18n()
  const form = computed(getForm)
  const change = (fields: Partial<ScheduleExecutionForm>) => Object.assign(form.value, fields)

  const modelList = useModelsQuery()
  const { data: models } = modelList
  const { data: providerList } = useProvidersQuery()
  const { data: profiles } = useACPProfilesQuery()
  const agentList = useBotAgentsQuery(botId)
  const { data: settings } = useBotSettingsQuery(botId)
  const workdirs = useWorkdirsStore()
  const loadFolders = () =>
    workdirs.ensureWorkdirs(botId()).catch((error: unknown) => {
      console.warn('[schedule] loading the folders failed', error)
    })
  watch(botId, loadFolders, { immediate: true })

  const providers = computed(() => providerList.value ?? [])
  const chatModels = computed(
    () => models.value?.filter(({ type, enable }) => type === 'chat' && enable !== false) ?? [],
  )
  const agents = computed(() => agentList.data.value?.items ?? [])
  const enabledAgents = computed(() => agents.value.filter((agent) => agent.id && isBotAgentEnabled(agent)))
  const folders = computed(() =>
    workdirs
      .workdirsFor(botId())
      .filter(({ id, archived }) => id && !archived)
      // An external agent can't work on another computer.
      .filter(({ target_kind }) => !(form.value.runtimeType && target_kind === 'remote')),
  )

  const session = shallowRef<SessionSummary | null>(null)
  const isNewSession = computed(() => form.value.runTarget === 'new_session')
  const runtime = computed(() => {
    if (isNewSession.value) return form.value.runtimeType
    return session.value ? normalizedRuntimeType(session.value) : ''
  })
  const hasAgent = computed(() => isAgentRuntimeType(runtime.value))
  const hasAcpAgent = computed(() => runtime.value === 'acp_agent')
  const runnersRead = useCombinedReads(modelList, agentList)
  const modelsRead = useCombinedReads(modelList)
  /** The read state of the lists in the model row. An agent's session needs neither list. */
  const choicesRead = computed(() => {
    if (isNewSession.value) return runnersRead
    return hasAgent.value ? undefined : modelsRead
  })
  const sessionAgentId = computed(() =>
    session.value ? sessionAgentProvider(runtime.value, session.value, agents.value) : '',
  )
  const sessionAgentName = computed(() => {
    const agent = agents.value.find(({ id }) => id === session.value?.bot_agent_id)
    if (agent) return botAgentName(agent)
    const profile = profiles.value?.items?.find(({ id }) => normalizeAgentID(id) === sessionAgentId.value)
    return profile?.display_name || sessionAgentId.value || runtime.value
  })

  const offer = useAgentOffer(() => {
    const agent = isNewSession.value
      ? { agentId: form.value.acpAgentId, botAgentId: form.value.botAgentId }
      : { agentId: sessionAgentId.value, botAgentId: '' }
    return { botId: botId(), ...agent, ...(!hasAcpAgent.value && { agentId: '' }) }
  })

  /** A new session has one picker for models and agents. */
  const runners = computed(() => {
    const asModels = enabledAgents.value.map((agent): Model => ({
      id: EXTERNAL_AGENT_VALUE_PREFIX + agent.id,
      model_id: agent.id ?? '',
      name: botAgentName(agent),
      provider_id: EXTERNAL_AGENT_PROVIDER_ID,
      type: 'chat',
    }))
    const group: Provider = {
      id: EXTERNAL_AGENT_PROVIDER_ID,
      name: t('bots.schedule.execution.externalAgents'),
    }
    const { runtimeType, botAgentId, modelId } = form.value
    return {
      models: [...chatModels.value, ...asModels],
      providers: [...providers.value, group],
      chosen: runtimeType && botAgentId ? EXTERNAL_AGENT_VALUE_PREFIX + botAgentId : modelId,
    }
  })

  function agentFields(botAgentId: string) {
    const agent = enabledAgents.value.find(({ id }) => id === botAgentId)
    const agentRuntime = normalizeBotAgentRuntime(agent?.runtime)
    return isDirectBotAgentRuntime(agentRuntime)
      ? { botAgentId, runtimeType: agentRuntime, acpAgentId: '' }
      : { botAgentId, runtimeType: 'acp_agent', acpAgentId: botAgentProvider(agent) }
  }

  function chooseRunner(value: string) {
    change(NO_MODEL)
    if (value.startsWith(EXTERNAL_AGENT_VALUE_PREFIX)) {
      change(agentFields(value.slice(EXTERNAL_AGENT_VALUE_PREFIX.length)))
    } else change({ ...NO_AGENT, modelId: value })
    // Keep the stored folder until the list of folders has been read.
    if (!workdirs.workdirsByBot.has(botId())) return
    if (!folders.value.some(({ id }) => id === form.value.workdirId)) change({ workdirId: '' })
  }

  function chooseTarget(value: unknown) {
    const empty = executionFormOf({ run_target: String(value) })
    if (empty.runTarget === form.value.runTarget) return
    change(empty)
    session.value = null
  }

  /** If the settings can't be read, no model is required here: the server decides. */
  const isModelRequired = computed(
    () => isNewSession.value && !hasAgent.value && !!settings.value && !settings.value.chat_model_id?.trim(),
  )
  watchEffect(() => {
    const [first] = chatModels.value
    if (isModelRequired.value && !form.value.modelId && first) change({ modelId: modelValueOf(first) })
  })

  const reasoning = computed(() =>
    hasAgent.value
      ? undefined
      : chatModels.value.find((model) => modelValueOf(model) === form.value.modelId)?.reasoning,
  )
  const nativeEfforts = computed(() => effortOptionsOf(undefined, reasoning.value, t))

  /** Replace an effort that the chosen model or agent doesn't offer. */
  watchEffect(() => {
    const offered = (hasAcpAgent.value ? offer.efforts : nativeEfforts).value.map(({ value }) => value)
    const { reasoningEffort } = form.value
    if (offered.length === 0 || offered.includes(reasoningEffort)) return
    const corrected = hasAcpAgent.value
      ? (offered.find((effort) => effort === offer.currentEffort.value) ?? offered[0])
      : reconcileStoredEffort(reasoningEffort, reasoning.value)
    change({ reasoningEffort: corrected || REASONING_EFFORT_DISABLE })
  })

  return {
    change,
    providers,
    chatModels,
    folders,
    foldersFailure: computed(() => workdirs.loadFailureFor(botId())),
    loadFolders,
    choicesRead,
    runners,
    nativeEfforts,
    offer,
    session,
    sessionAgentName,
    isNewSession,
    hasAgent,
    hasAcpAgent,
    isModelRequired,
    modelSatisfied: computed(() => !isModelRequired.value || form.value.modelId !== ''),
    chooseTarget,
    chooseRunner,
    chooseSession: (targetSessionId: string) => change({ ...NO_MODEL, targetSessionId }),
    chooseSessionModel: (modelId: string) => change({ modelId, reasoningEffort: '' }),
  }
}
