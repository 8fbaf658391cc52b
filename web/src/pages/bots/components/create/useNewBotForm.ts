/** The values of the new bot's form, and the request that they make. */
import type { BotCreateRequest, UserAccessGrant } from '@tavro/sdk'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { emptyTimezoneValue } from '@/components/timezone-select/index.vue'
import { useModelsQuery, useProvidersQuery } from '@/composables/api/useModels'
import { AGENT_AUTHORIZATION_KEYS, readAgentAuthorizationDraft } from '@/lib/agent-authorization-draft'
import { currentTeamId } from '@/lib/api-client'
import type { BotCreateStartOptions } from '@/lib/created-bot-session'
import { TAVRO_AGENT_VALUE } from '@/lib/onboarding-session'
import type { ReturnedRequest } from '@/store/bot-create-progress'
import { useCapabilitiesStore } from '@/store/capabilities'
import { useUserStore } from '@/store/user'
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { BOT_PERMISSION_ORDER } from '@/utils/bot-permissions'
import { resolvePlatformDefaultChatModelId } from '@/utils/models'
import { resolvePlatformDefaultChatEffort } from '@/utils/reasoning-effort'
import {
  defaultAclPreset,
  directAgentOption,
  NO_ACCOUNT,
  randomCatName,
} from '@/components/bot-creation/presets'
import { useBotName } from './useBotName'
import { useNewComputer } from './useNewComputer'

function ownerGrant(): UserAccessGrant {
  const { id, username, displayName, avatarUrl } = useUserStore().userInfo
  return {
    id: 'draft-owner',
    subject_type: 'user',
    user_id: id,
    user_username: username,
    user_display_name: displayName || username,
    user_avatar_url: avatarUrl,
    permissions: [...BOT_PERMISSION_ORDER],
    is_owner: true,
  }
}

/** `returned` is a request that failed: the form starts with its values. */
export function useNewBotForm(returned?: ReturnedRequest) {
  const capabilities = useCapabilitiesStore()
  const { data: models } = useModelsQuery()
  const { data: providers } = useProvidersQuery()
  void capabilities.load()

  const earlier = returned?.payload
  const { settings, agent, grants = [] } = returned?.options ?? {}
  const form = reactive({
    display_name: earlier?.display_name ?? randomCatName(),
    avatar_url: earlier?.avatar_url ?? '',
    acl_preset: earlier?.acl_preset ?? defaultAclPreset,
    timezone: earlier?.timezone ?? emptyTimezoneValue,
    chat_model_id: settings?.chat_model_id ?? '',
    reasoning_effort: settings?.reasoning_effort ?? 'medium',
    memory_enabled: settings?.memory_enabled ?? true,
  })
  const urlName = reactive(
    useBotName(() => form.display_name, {
      initial: earlier?.name,
      ownName: returned?.isOutcomeOpen ? earlier?.name : undefined,
    }),
  )
  const computer = reactive(useNewComputer(() => capabilities.cloudRuntime, earlier?.metadata))
  const memberGrants = shallowRef<UserAccessGrant[]>([
    ownerGrant(),
    ...grants.map((grant) => ({ id: `draft-${grant.user_id ?? 'everyone'}`, ...grant })),
  ])
  const agentType = ref(
    readAgentAuthorizationDraft(AGENT_AUTHORIZATION_KEYS.form)?.runtime ??
      agent?.provider ??
      TAVRO_AGENT_VALUE,
  )
  const directRuntime = computed(() =>
    isDirectBotAgentRuntime(agentType.value) ? agentType.value : undefined,
  )
  const account = shallowRef(NO_ACCOUNT)

  watch(
    [models, () => capabilities.defaultChatModel, agentType],
    () => {
      if (directRuntime.value || form.chat_model_id) return
      form.chat_model_id = resolvePlatformDefaultChatModelId(
        models.value ?? [],
        capabilities.defaultChatModel,
      )
      if (form.chat_model_id)
        form.reasoning_effort =
          resolvePlatformDefaultChatEffort(capabilities.defaultChatEffort) || form.reasoning_effort
    },
    { immediate: true },
  )

  // Another window may switch the team. Models and people are the former one's.
  watch(currentTeamId, () => {
    form.chat_model_id = ''
    memberGrants.value = [ownerGrant()]
  })

  const isComplete = computed(() => {
    const hasAccount = !directRuntime.value || (account.value.ready && !account.value.busy)
    return computer.isValid && hasAccount && !!form.display_name.trim() && urlName.nameStatus === 'available'
  })

  const identity = () => ({
    name: urlName.name.trim(),
    display_name: form.display_name.trim(),
    avatar_url: form.avatar_url.trim() || undefined,
  })

  const buildCreatePayload = (): BotCreateRequest => ({
    ...identity(),
    timezone: form.timezone === emptyTimezoneValue ? undefined : form.timezone || undefined,
    is_active: true,
    acl_preset: form.acl_preset,
    wait_for_ready: true,
    metadata: computer.metadata,
  })

  function createStartOptions(): BotCreateStartOptions {
    const runtime = directRuntime.value
    const model =
      !runtime && form.chat_model_id
        ? { chat_model_id: form.chat_model_id, reasoning_effort: form.reasoning_effort || undefined }
        : {}
    return {
      display: identity(),
      grants: memberGrants.value
        .filter(({ is_owner }) => !is_owner)
        .map(({ subject_type = 'user', user_id, permissions = [] }) => ({
          subject_type,
          user_id,
          permissions,
        })),
      settings: { ...model, memory_enabled: form.memory_enabled },
      agent: runtime && directAgentOption(runtime, account.value),
    }
  }

  return {
    form,
    urlName,
    computer,
    memberGrants,
    agentType,
    directRuntime,
    account,
    models,
    providers,
    isComplete,
    buildCreatePayload,
    createStartOptions,
  }
}
