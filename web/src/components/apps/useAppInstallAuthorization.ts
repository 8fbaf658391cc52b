/*
 * Once an app operation is done, reads the installation from the server and offers the first
 * connector that still lacks authorization. A watcher starts over whenever the finished operation
 * or `open` changes; `authorized` reads again, which moves `current` on to the next connector.
 * What was read is also written into the operation's record. All reads share one abort controller,
 * so that only the newest may change the state.
 */
import { useQueryCache } from '@pinia/colada'
import { type AppConnectorRef, type AppInstallation, getBotsByBotIdApps } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, onScopeDispose, ref, shallowRef, toValue, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { invalidateBotConnections } from '@/composables/api/useApps'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { teamHeader } from '@/lib/api-client'
import type { AppOperation } from '@/store/app-operations'
import { findApp } from '@/utils/app-records'

const isActive = ({ connector }: AppConnectorRef) => connector?.status === 'active'
/**
 * An entry without a `connector` isn't active either, so it counts as unauthorized.
 */
export const isUnauthorized = (entry: AppConnectorRef) => entry.status === 'needs_auth' || !isActive(entry)

function showInOperation(
  operation: AppOperation,
  { installation_id = '', connectors = [], status }: AppInstallation,
) {
  operation.installationId = installation_id
  for (const step of operation.steps) {
    const entry = step.kind === 'connector' && connectors.find(({ type }) => type === step.id)
    if (entry) step.status = isActive(entry) ? 'linked' : 'needs_auth'
  }
  // An optional connector may stay unauthorized without making the result partial.
  const lacksRequired = connectors.some((entry) => entry.required && isUnauthorized(entry))
  operation.result = lacksRequired ? 'partial' : status || operation.result
}

/** Walks the connectors that a finished operation has left unauthorized, one at a time. */
export function useAppInstallAuthorization(
  operation: MaybeRefOrGetter<AppOperation | undefined>,
  open: MaybeRefOrGetter<boolean>,
) {
  const { t } = useI18n()
  const queryCache = useQueryCache()
  const installation = shallowRef<AppInstallation>()
  const loading = ref(false)
  const failure = useApiErrorState()
  let read: AbortController | undefined

  // Stays undefined until the operation is done, so the watcher below fires at that moment.
  // Writing step statuses and the result doesn't fire it again, since the record stays the same
  // object.
  const finished = computed(() => {
    const record = toValue(operation)
    const hasConnectors =
      record?.action !== 'remove' && record?.steps.some(({ kind }) => kind === 'connector')
    return hasConnectors && record?.status === 'done' ? record : undefined
  })
  const current = computed(() => installation.value?.connectors?.find(isUnauthorized))
  const needsSetup = computed(() =>
    Boolean(finished.value && (loading.value || failure.message.value || current.value)),
  )

  async function refresh() {
    const record = finished.value
    if (!record || !toValue(open)) return
    read?.abort()
    read = new AbortController()
    const { signal } = read
    loading.value = true
    failure.message.value = ''
    try {
      const path = { bot_id: record.botId }
      const { data } = await getBotsByBotIdApps({
        path,
        headers: teamHeader(record.teamId),
        signal,
        throwOnError: true,
      })
      // Whoever aborted this read has already set `loading` and the message anew, so they must not
      // be touched here.
      if (signal.aborted) return
      const item = findApp(data.items, record)
      // Lands in the catch below: an app missing from the list ends like a failed request.
      if (!item?.installation_id) throw new Error('the app is not listed')
      installation.value = item
      showInOperation(record, item)
    } catch (error) {
      if (signal.aborted) return
      failure.setError(error, () => t('apps.progress.authorizationLoadFailed'))
    }
    loading.value = false
  }

  async function authorized() {
    // Kept from before the wait, during which the operation may change or go away.
    const botId = finished.value?.botId
    await refresh()
    if (botId) await invalidateBotConnections(queryCache, botId)
  }

  watch(
    [finished, () => toValue(open)],
    () => {
      // `refresh` returns before its own abort when the panel is closed or nothing is finished, so
      // the old read has to be stopped here.
      read?.abort()
      installation.value = undefined
      failure.message.value = ''
      loading.value = false
      void refresh()
    },
    { immediate: true },
  )
  onScopeDispose(() => read?.abort())

  return {
    installation,
    loading,
    error: failure.message,
    errorDetails: failure.error,
    current,
    needsSetup,
    refresh,
    authorized,
  }
}
