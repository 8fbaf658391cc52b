import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { computed, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  createWorkspaceFilesApi,
  isContainerFileNotFound,
  isRevisionConflict,
} from '@/composables/api/workspace-files-api'
import { useServerSyncedScalar } from '@/composables/useServerSynced'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'
import { parseJson } from '@/utils/records'
import { emptyHooksConfig, formatJson, HOOKS_PATH, summarizeHooks } from './hooks-config'

interface HooksFile {
  content: string
  revision?: string
}

/** The text of a bot's hooks file while it is edited. Reading creates a missing file. */
export function useHooksFile(botId: string) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const files = createWorkspaceFilesApi(botId)
  const key = ['bot-hooks-config', botId]

  async function readOrCreate({ signal }: { signal: AbortSignal }): Promise<HooksFile> {
    try {
      const { content = '', revision } = await files.read(HOOKS_PATH, signal)
      return { content, revision }
    } catch (failure) {
      if (!isContainerFileNotFound(failure)) throw failure
      const content = formatJson(emptyHooksConfig)
      return { content, revision: (await files.write(HOOKS_PATH, content)).revision }
    }
  }
  const { data: stored, error, isLoading, refetch } = useQuery({ key, query: readOrCreate })

  const text = ref('')
  /** Of the version that the text was made from. A save replaces no newer one unasked. */
  let revision: string | undefined
  const { synced, markClean } = useServerSyncedScalar(text, {
    source: () => stored.value,
    identity: (file) => (file ? 'ready' : 'pending'),
    server: (file) => file?.content ?? '',
    onSync() {
      if (text.value === stored.value?.content) revision = stored.value.revision
    },
  })
  const isLoaded = computed(() => stored.value !== undefined)
  const summary = computed(() => summarizeHooks(text.value))
  const isChanged = computed(() => isLoaded.value && text.value !== synced.value)
  const canSave = computed(() => isChanged.value && summary.value.isValid)

  const isSaving = ref(false)
  /** The version that stands in the way of a save, until the user has decided. */
  const newer = shallowRef<HooksFile>()

  /** Resolves to nothing when a newer version stands in the way. */
  async function write(content: string, replaced: string | undefined): Promise<HooksFile | undefined> {
    try {
      return { content, revision: (await files.write(HOOKS_PATH, content, replaced)).revision }
    } catch (failure) {
      if (!isRevisionConflict(failure)) throw failure
      const found = await refetch()
      if (found.status !== 'success') throw failure
      // An earlier save whose answer was lost has written this very text.
      if (found.data.content === content) return found.data
      newer.value = found.data
      return undefined
    }
  }

  /** Replaces the version that the text was made from, or the given one. */
  async function save(replaced = revision) {
    if (!canSave.value || isSaving.value) return
    const sent = text.value
    isSaving.value = true
    try {
      const written = await write(formatJson(parseJson(sent)), replaced)
      if (!written) return
      // Text that was typed during the write stays, and counts as unsaved.
      if (text.value === sent) text.value = written.content
      markClean(written.content)
      revision = written.revision
      newer.value = undefined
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
    if (state.status === 'success') {
      text.value = state.data.content
      revision = state.data.revision
      newer.value = undefined
    } else if (isLoaded.value) toastApiError(state.error, t('bots.hooks.loadFailed'))
  }

  return { text, summary, error, isLoaded, isLoading, isChanged, canSave, isSaving, newer, save, reload }
}
