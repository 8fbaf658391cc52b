/** Lists folders for the file tree, and tells it when to list again. */
import { promiseTimeout } from '@vueuse/core'
import { nextTick, ref, watch } from 'vue'
import type { WorkspaceFilesApi } from '@/composables/api/workspace-files-api'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { renderI18nMessage } from '@/i18n/catalogs'
import { isApiErrorCode } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { WORKSPACE_ROOT } from '@/utils/workspace-files'

const FILE_TREE_POLL_MS = 2000
const ATTEMPTS_ON_REQUEST = 3
const RETRY_STEP_MS = 500

export type ReloadOptions = { notifyOnError?: boolean }
export type FileListing = ReturnType<typeof useFileListing>

export interface FileListingDeps {
  api: Pick<WorkspaceFilesApi, 'list'>
  /** The chat store's signal that files may have changed. */
  changes: { readonly fsChangedAt: number; markFsChanged: () => void }
  isActive: () => boolean
  isBusy: () => boolean
}

export function useFileListing({ api, changes, isActive, isBusy }: FileListingDeps) {
  const refreshKey = ref(0)
  const revealPath = ref<string | null>(null)
  const treeLoadError = ref('')
  let runningListings = 0
  /** The refresh in which a listing failed last. */
  let failedRefresh = 0
  /** Set for a refresh that the user asked for, which tries more than once. */
  let notifyNextLoadError = false

  async function listWithRetries(path: string, attempts: number) {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await api.list(path)
      } catch (error) {
        if (attempt >= attempts || !isApiErrorCode(error, 'workspace.unreachable')) throw error
        await promiseTimeout(RETRY_STEP_MS * attempt)
      }
    }
  }

  async function safeListDirectory(path: string) {
    runningListings += 1
    const refresh = refreshKey.value
    try {
      const entries = await listWithRetries(path, notifyNextLoadError ? ATTEMPTS_ON_REQUEST : 1)
      // Not at once: beside a folder that fails each time, the message would come and go with every poll.
      if (refreshKey.value > failedRefresh + 1) treeLoadError.value = ''
      if (path === WORKSPACE_ROOT) notifyNextLoadError = false
      return entries
    } catch (error) {
      // The folder may have been renamed or deleted meanwhile. The next refresh, which has begun, tells what still fails.
      if (refreshKey.value > refresh) return undefined
      treeLoadError.value = resolveApiErrorMessage(error, renderI18nMessage('bots.files.loadFailed'), {
        prefixFallback: true,
      })
      failedRefresh = refreshKey.value
      notifyNextLoadError = false
      return undefined
    } finally {
      runningListings -= 1
    }
  }

  function reload({ notifyOnError }: ReloadOptions = {}) {
    if (notifyOnError) {
      notifyNextLoadError = true
      // Cleared, so that a failure that comes again is seen, and read out, again.
      treeLoadError.value = ''
    }
    refreshKey.value += 1
  }

  /** Lists again, and tells open viewers too. */
  function reloadAndBroadcast(options?: ReloadOptions) {
    reload(options)
    changes.markFsChanged()
  }

  /** Sets the path in two steps, so that the tree also notices the same path a second time. */
  async function navigateTo(path: string) {
    if (!path.trim()) return
    revealPath.value = null
    await nextTick()
    revealPath.value = path.trim()
  }

  watch(
    () => changes.fsChangedAt,
    () => reload(),
  )
  watch(isActive, (active) => active && reload())
  useVisiblePoll(() => runningListings === 0 && !isBusy() && reload(), FILE_TREE_POLL_MS, {
    enabled: isActive,
  })

  return { refreshKey, revealPath, treeLoadError, safeListDirectory, reload, reloadAndBroadcast, navigateTo }
}
