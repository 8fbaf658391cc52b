import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { computed, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { createWorkspaceFilesApi, isContainerFileNotFound } from '@/composables/api/workspace-files-api'
import { useServerSyncedScalar } from '@/composables/useServerSynced'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'
import { parseJson } from '@/utils/records'
import { emptyHooksConfig, formatJson, HOOKS_PATH, summarizeHooks } from './hooks-config'

/** The text of a bot's hooks file while it is edited. Reading creates a missing file. */
export function useHooksFile(botId: string) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const files = createWorkspaceFilesApi(botId)
  const key = ['bot-hooks-config', botId]

  async function readOrCreate({ signal }: { signal: AbortSignal }) {
    try {
      return (await files.read(HOOKS_PATH, signal)).content ?? ''
    } catch (failure) {
      if (!isContainerFileNotFound(failure)) throw failure
      const empty = formatJson(emptyHooksConfig)
      await files.write(HOOKS_PATH, empty)
      return empty
    }
  }
  const { data: stored, error, isLoading, refetch } = useQuery({ key, query: readOrCreate })

  const text = ref('')
  const { synced, markClean } = useServerSyncedScalar(text, {
    source: () => stored.value,
    identity: (content) => (content === undefined ? 'pending' : 'ready'),
    server: (content) => content ?? '',
  })
  const isLoaded = computed(() => stored.value !== undefined)
  const summary = computed(() => summarizeHooks(text.value))
  const isChanged = computed(() => isLoaded.value && text.value !== synced.value)
  const canSave = computed(() => isChanged.value && summary.value.isValid)

  const isSaving = ref(false)
  async function save() {
    if (!canSave.value || isSaving.value) return
    const sent = text.value
    const written = formatJson(parseJson(sent))
    isSaving.value = true
    try {
      await files.write(HOOKS_PATH, written)
      // Text that was typed during the write stays, and counts as unsaved.
      if (text.value === sent) text.value = written
      markClean(written)
      cache.cancelQueries({ key })
      cache.setQueryData(key, written)
      toast.success(t('bots.hooks.saveSuccess'))
    } catch (failure) {
      toastApiError(failure, t('bots.hooks.saveFailed'))
    } finally {
      isSaving.value = false
    }
  }

  async function reload() {
    const state = await refetch()
    if (state.status === 'success') text.value = state.data
    else if (isLoaded.value) toastApiError(state.error, t('bots.hooks.loadFailed'))
  }

  return { text, summary, error, isLoaded, isLoading, isChanged, canSave, isSaving, save, reload }
}
