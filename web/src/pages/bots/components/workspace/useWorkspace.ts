import { useQueryCache } from '@pinia/colada'
import { getBotsQueryKey } from '@tavro/sdk'
import { inject, type InjectionKey, onScopeDispose, provide, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { botAppsQueryKey } from '@/composables/api/useApps'
import { workspaceMetricsQueryKey } from '@/composables/api/useWorkspaceInfo'
import { onReturn } from '@/composables/kept-alive'
import { useBotStatusMeta } from '@/composables/useBotStatusMeta'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { getCurrentTeamId, teamHeader } from '@/lib/api-client'
import { refreshQueries } from '@/lib/refresh-queries'
import { usePageBot } from '../../detail/usePageBot'
import { useCapabilitiesStore } from '@/store/capabilities'
import { createWorkspace, type Workspace } from './model/workspace'

const METRICS_POLL_INTERVAL_MS = 10_000
const LATE_BUILD_POLL_INTERVAL_MS = 5000

const WorkspaceKey: InjectionKey<Workspace> = Symbol('workspace')

/** By bot id: workspaces whose tab was closed before they were done. A tab that opens later takes them over. */
const leftUnfinished = new Map<string, Workspace>()

const isUnfinished = ({ state, creation }: Workspace) =>
  state.action.value !== '' || state.isRemoving.value || creation.isOutcomeOpen.value

function takeUnfinished(botId: string): Workspace | undefined {
  const workspace = leftUnfinished.get(botId)
  leftUnfinished.delete(botId)
  return workspace && isUnfinished(workspace) ? workspace : undefined
}

/** Keeps a bot's workspace current while its tab shows, and hands it to the components inside. */
export function provideWorkspace(botId: string): Workspace {
  const { t } = useI18n()
  const cache = useQueryCache()
  const bot = usePageBot(botId)
  const { isPending } = useBotStatusMeta(bot, t)

  const request = {
    path: { bot_id: botId },
    headers: teamHeader(getCurrentTeamId()),
    throwOnError: true as const,
  }
  // After a creation, the bot remembers the new image, a failed bot is ready, and the apps' tools are missing.
  const refreshBot = () => void refreshQueries(cache, ['bot'], getBotsQueryKey(), botAppsQueryKey(botId))
  const workspace =
    takeUnfinished(botId) ?? createWorkspace({ request, capabilities: useCapabilitiesStore(), t }, refreshBot)
  const { state, form, creation } = workspace

  state.viewers.value += 1
  onScopeDispose(() => {
    state.viewers.value -= 1
    if (isUnfinished(workspace)) leftUnfinished.set(botId, workspace)
  })

  // A running action reads everything again when it ends.
  const enter = () => state.action.value || state.loadContainerData(true)
  onReturn(enter)
  void enter()

  watch(
    isPending,
    (pending, wasPending) => {
      state.isBotPending.value = pending
      if (wasPending) void state.loadContainerData(false)
    },
    { immediate: true },
  )
  watch(
    [state.isMissing, () => bot.value?.metadata],
    ([isMissing, metadata]) => (isMissing ? form.prefill(metadata) : form.allowPrefill()),
    { immediate: true },
  )
  // Otherwise the overview's dialog would offer, and save, the limits from before a change made here.
  watch(state.metrics, (metrics) => metrics && cache.setQueryData(workspaceMetricsQueryKey(botId), metrics))
  useVisiblePoll(state.refreshContainerMetricsSilently, METRICS_POLL_INTERVAL_MS, {
    enabled: () => !!state.container.value && !state.isBusy.value,
  })
  useVisiblePoll(creation.lookForLateWorkspace, LATE_BUILD_POLL_INTERVAL_MS, {
    enabled: () => creation.isOutcomeOpen.value && !state.isBusy.value,
  })

  provide(WorkspaceKey, workspace)
  return workspace
}

export function useWorkspace(): Workspace {
  const workspace = inject(WorkspaceKey)
  if (!workspace) throw new Error('This component needs the workspace tab around it')
  return workspace
}
