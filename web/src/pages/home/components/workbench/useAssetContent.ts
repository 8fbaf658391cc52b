/** Reads a file that came with a chat, once, when its tab is first shown. */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { toastApiError } from '@/lib/api-error-toast'
import { type DownloadTarget, fetchBoundedBlob, fetchBoundedText } from '@/lib/bounded-fetch'
import {
  getDocumentMimeType,
  getDocumentPreviewKind,
  getDocumentPreviewMaxBytes,
  isTextFile,
  TEXT_PREVIEW_MAX_BYTES,
} from '@/utils/workspace-files'

export type AssetSource = { key: string; name: string; target: DownloadTarget }
/**
 * An empty object means that nothing has been read: the tab was not shown yet, there is no asset,
 * or its type has no preview.
 */
export type AssetContent = { loading?: true; failed?: true; text?: string; blob?: Blob; exceededCap?: number }

/**
 * A name with a document preview kind is fetched as a blob with that kind's limit and type, any
 * other as text. Exceeding the limit is a normal result that carries the limit; other failures are
 * thrown.
 */
async function read({ name, target }: AssetSource, signal: AbortSignal): Promise<AssetContent> {
  const kind = getDocumentPreviewKind(name)
  const result = await (kind
    ? fetchBoundedBlob({
        target,
        signal,
        maxBytes: getDocumentPreviewMaxBytes(kind),
        mimeType: getDocumentMimeType(kind),
      })
    : fetchBoundedText({ target, signal, maxBytes: TEXT_PREVIEW_MAX_BYTES }))
  return result.ok ? result : { exceededCap: result.maxBytes }
}

export function useAssetContent(source: () => AssetSource | undefined, visible: () => boolean) {
  const content = shallowRef<AssetContent>({})
  /** The read of the file. It is kept after its end, so that the file is read once, and dropped if it fails. */
  let request: AbortController | undefined

  async function loadAsset() {
    const asset = source()
    // A request that is running or finished stops a second read, so repeated calls are harmless.
    if (request || !asset || !visible()) return
    if (!isTextFile(asset.name) && !getDocumentPreviewKind(asset.name)) return
    request = new AbortController()
    const { signal } = request
    content.value = { loading: true }
    try {
      const result = await read(asset, signal)
      if (!signal.aborted) content.value = result
    } catch (error) {
      // After an abort, `request` may already belong to the next asset, so neither it nor
      // `content` may be touched here.
      if (signal.aborted) return
      // Allows another try, by showing the tab again or by calling `loadAsset`. The effect does
      // not retry by itself.
      request = undefined
      content.value = { failed: true }
      toastApiError(error, renderI18nMessage('bots.files.readFailed'))
    }
  }

  function forget() {
    request?.abort()
    request = undefined
    content.value = {}
  }

  // Runs at the moment the key changes, before the watcher below. Otherwise `loadAsset` could
  // still find the former asset's request and skip the new one.
  watch(() => source()?.key, forget, { flush: 'sync' })
  // Watches the key and not the whole source, so a new source object with the same key does not
  // lead to another read.
  watch([() => source()?.key, visible], loadAsset, { immediate: true })
  onScopeDispose(forget)
  return { content, loadAsset }
}
