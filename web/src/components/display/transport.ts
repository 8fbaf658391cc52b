import type { Ref } from 'vue'
import type { DisplayPrepareProgress, DisplayStatus, SendDisplayInput } from '@/composables/display/types'
import type { DisplayClipboardLink } from '@/composables/display/useDisplayClipboard'
import type { CorrelationIds } from '@/lib/api-error'

/** What the display pane needs of the way in which the desktop reaches it, WebRTC or RFB. */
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
  /** Lets go of buttons that were pressed past `send`. */
  releasePointer?: () => void
  captureSnapshot: () => string | undefined
  /** Gives up the picture, and the link where it is the pane's own. */
  close: () => void
}

export interface TransportOptions {
  botId: string
  viewing: Readonly<Ref<boolean>>
  /** Lets go of all keys and buttons; called while the link can still carry that. */
  releaseInput: () => void
}
