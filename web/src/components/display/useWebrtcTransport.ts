/** The desktop as a video, over the connection that all panes of the bot share. */
import { toast } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { type Ref, ref, watch } from 'vue'
import { captureDisplaySnapshot } from '@/composables/display/display-snapshot'
import { useBotDisplayConnection } from '@/composables/display/useBotDisplayConnection'
import { renderI18nMessage } from '@/i18n/catalogs'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { apiErrorToastOptions } from '@/lib/api-error-toast'
import type { DisplayTransport, TransportOptions } from './transport'

export function useWebrtcTransport(
  video: Readonly<Ref<HTMLVideoElement | null>>,
  { botId, viewing }: TransportOptions,
): DisplayTransport {
  const connection = useBotDisplayConnection(botId, viewing)
  const videoReady = ref(false)

  // Puts the stream into this pane's video and starts it. It can run repeatedly: an unchanged
  // stream isn't assigned again, and a playing video is left alone.
  function bindStream() {
    const element = video.value
    const stream = connection.stream.value
    if (!viewing.value || !element || !stream) return
    if (element.srcObject !== stream) {
      // The picture counts as missing until the new stream raises "playing".
      videoReady.value = false
      element.srcObject = stream
    }
    if (element.paused) element.play().catch(() => {}) // A newer stream has taken its place.
  }

  // Runs after rendering, when the video element of a pane that has just appeared is in the ref.
  watch([connection.stream, connection.status, video, viewing], bindStream, { flush: 'post' })
  useEventListener(video, 'playing', () => (videoReady.value = true))
  watch(connection.clipboardError, (error) => {
    // Panes of one bot share the connection, so a hidden pane stays silent and leaves the toast to
    // the one in view.
    if (!error || !viewing.value) return
    const fallback = renderI18nMessage('errors.workspace.display_clipboard_failed')
    toast.error(resolveApiErrorMessage(error, fallback), apiErrorToastOptions(error))
  })

  return {
    status: connection.status,
    unavailableReason: connection.unavailableReason,
    errorDetails: connection.errorDetails,
    sessionId: connection.sessionId,
    surfaceReady: videoReady,
    prepareProgress: connection.prepareProgress,
    peer: connection.peer,
    inputChannel: connection.inputChannel,
    clipboardText: connection.clipboardText,
    clipboardRevision: connection.clipboardRevision,
    inputReady: () => connection.inputReady(),
    send: (message) => connection.sendInput(message),
    pasteText: (text, shift) => connection.pasteText(text, shift),
    captureSnapshot: () => (video.value ? captureDisplaySnapshot(video.value) : undefined),
    async connect() {
      // Acquiring a connection whose stream is already there changes no ref, so the watcher would
      // not run; the stream is bound here directly.
      if (viewing.value && (await connection.acquireConnection())) bindStream()
    },
    close() {
      videoReady.value = false
      // Only takes the stream out of this pane's element; the connection itself is not touched.
      if (video.value) video.value.srcObject = null
    },
  }
}
