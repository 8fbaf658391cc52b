import type { Ref } from 'vue'
import type { DisplayPrepareProgress, DisplayStatus, SendDisplayInput } from '@/composables/display/types'
import type { DisplayClipboardLink } from '@/composables/display/useDisplayClipboard'
import type { CorrelationIds } from '@/lib/api-error'

/** The connection between a display pane and the desktop, over WebRTC or RFB. */
export interface DisplayTransport extends DisplayClipboardLink {
  status: Readonly<Ref<DisplayStatus>>
  unavailableReason: Readonly<Ref<string>>
  errorDetails: Readonly<Ref<CorrelationIds | undefined>>
  sessionId: Readonly<Ref<string>>
  /** There is a picture to show. */
  surfaceReady: Readonly<Ref<boolean>>
  prepareProgress?: Readonly<Ref<DisplayPrepareProgress | undefined>>
  peer?: Readonly<Ref<RTCPeerConnection | undefined>>
  connect: () => Promise<void>
  send: SendDisplayInput
  /** Releases mouse buttons that were pressed without `send`. */
  releasePointer?: () => void
  captureSnapshot: () => string | undefined
  /** Ends the picture, and the connection too unless other panes share it. */
  close: () => void
}

export interface TransportOptions {
  botId: string
  viewing: Readonly<Ref<boolean>>
  /** Releases all keys and buttons; called while the connection can still carry that. */
  releaseInput: () => void
}
