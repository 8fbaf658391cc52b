/** An image or document of the workspace, downloaded while it is on screen and again when it changes. */
import { onScopeDispose, shallowReactive, watch } from 'vue'
import { createWorkspaceFilesApi, isContainerFileNotFound } from '@/composables/api/workspace-files-api'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { renderI18nMessage } from '@/i18n/catalogs'
import { toastApiError } from '@/lib/api-error-toast'
import { fetchBoundedBlob } from '@/lib/bounded-fetch'
import {
  type DocumentPreviewKind,
  getDocumentMimeType,
  getDocumentPreviewMaxBytes,
} from '@/utils/workspace-files'
import type { DiskState } from '../sync/conflict-rules'
import { fileMetadataFingerprint } from '../sync/stat-tracker'
import type { OutsideChanges } from '../sync/useOutsideChanges'

const EXTERNAL_FILE_POLL_MS = 2000

export interface BinaryFileOptions {
  botId: string
  path: string
  kind: DocumentPreviewKind | 'image'
  visible: () => boolean
  outside: OutsideChanges
}

export function useBinaryFile({ botId, path, kind, visible, outside }: BinaryFileOptions) {
  const api = createWorkspaceFilesApi(botId)
  const state = shallowReactive<{ loaded: boolean; diskState: DiskState; blob?: Blob; exceededCap?: number }>(
    {
      loaded: false,
      diskState: 'available',
    },
  )
  /** An image is typed as mere bytes: opened by itself, it must never be taken for a page of this origin. */
  const limits =
    kind === 'image'
      ? { maxBytes: Infinity, mimeType: 'application/octet-stream' }
      : { maxBytes: getDocumentPreviewMaxBytes(kind), mimeType: getDocumentMimeType(kind) }
  let shownFingerprint = ''
  let running: AbortController | undefined

  function show(blob?: Blob, exceededCap?: number) {
    state.blob = blob
    state.exceededCap = exceededCap
  }

  /** The metadata is read first: a change during the download is then found by the next poll. */
  async function refresh({ notifyOnError = !state.loaded } = {}) {
    running?.abort()
    const request = new AbortController()
    const { signal } = request
    running = request
    try {
      const fingerprint = fileMetadataFingerprint(await api.stat(path, signal))
      if (fingerprint !== shownFingerprint) {
        shownFingerprint = ''
        const result = await fetchBoundedBlob({ target: api.downloadRequest(path), signal, ...limits })
        if (result.ok) show(result.blob)
        else show(undefined, result.maxBytes)
        shownFingerprint = fingerprint
      }
      state.diskState = 'available'
      state.loaded = true
    } catch (error) {
      if (signal.aborted) return
      const isGone = isContainerFileNotFound(error)
      if (isGone) shownFingerprint = ''
      if (!shownFingerprint) show()
      state.diskState = isGone ? 'deleted' : 'stale'
      state.loaded = true
      if (notifyOnError && !isGone) toastApiError(error, renderI18nMessage('bots.files.readFailed'))
    } finally {
      if (running === request) running = undefined
    }
  }

  function stop() {
    running?.abort()
    running = undefined
  }

  function check() {
    if (visible() && !running) void refresh()
  }

  useVisiblePoll(check, EXTERNAL_FILE_POLL_MS, { enabled: visible })
  outside.onChange(check)
  watch(visible, (isVisible) => (isVisible ? check() : stop()), { immediate: true })
  onScopeDispose(stop)

  return { state, tryAgain: () => refresh({ notifyOnError: true }) }
}
