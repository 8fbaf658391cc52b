/** The WebRTC link to one bot's desktop: video comes in, input and clipboard go over one ordered channel. */
import { ref, shallowRef } from 'vue'
import { apiErrorCorrelation, type CorrelationIds } from '@/lib/api-error'
import { backoffMs } from '@shared/backoff'
import {
  decodeClipboardMessage,
  type DisplayClipboardError,
  encodeClipboardPaste,
} from './clipboard-messages'
import { type DisplayObstacle, ensureReady, obstacleOf } from './display-readiness'
import type { DisplayInputMessage, DisplayPrepareProgress, DisplayStatus } from './types'
import { deleteSession, exchangeOffer } from './webrtc-offer'

export const HIDDEN_RELEASE_DELAY_MS = 60_000

const DROPPED_STATES: readonly RTCPeerConnectionState[] = ['failed', 'closed', 'disconnected']

export class BotDisplayConnection {
  readonly status = ref<DisplayStatus>('idle')
  readonly prepareProgress = shallowRef<DisplayPrepareProgress>()
  readonly unavailableReason = ref('')
  readonly errorDetails = shallowRef<CorrelationIds>()
  /** Kept when the link drops: the next offer names the session that it replaces. */
  readonly sessionId = ref('')
  readonly peer = shallowRef<RTCPeerConnection>()
  readonly inputChannel = shallowRef<RTCDataChannel>()
  readonly stream = shallowRef<MediaStream>()
  readonly clipboardText = ref('')
  readonly clipboardRevision = ref(0)
  readonly clipboardError = shallowRef<DisplayClipboardError>()

  /** The number of viewers on screen. */
  #refs = 0
  #acquisition: { result: Promise<boolean>; abort: AbortController } | undefined
  #hiddenReleaseTimer: ReturnType<typeof setTimeout> | undefined
  #reconnectTimer: ReturnType<typeof setTimeout> | undefined
  /** Set when a link has dropped. Unlike a first attempt, a lost link is tried again until it stands. */
  #recovering = false
  #reconnectAttempts = 0

  constructor(readonly botId: string) {}

  addRef() {
    clearTimeout(this.#hiddenReleaseTimer)
    this.#refs += 1
  }

  removeRef() {
    if (this.#refs === 0) return
    this.#refs -= 1
    if (this.#refs > 0) return
    this.#cancelReconnect()
    this.#hiddenReleaseTimer = setTimeout(() => {
      deleteSession(this.botId, this.sessionId.value)
      this.dispose()
    }, HIDDEN_RELEASE_DELAY_MS)
  }

  /** Connects if need be. Resolves to whether there is a peer, connected or connecting. Never fails. */
  async acquireConnection(): Promise<boolean> {
    if (this.#refs === 0) return false
    if (this.status.value === 'connected' && this.stream.value && this.inputReady()) return true
    if (this.#acquisition) return this.#acquisition.result

    const abort = new AbortController()
    const result = this.#doAcquire(abort.signal).finally(() => {
      if (abort.signal.aborted) return
      this.#acquisition = undefined
      if (!this.peer.value) this.#scheduleReconnect()
    })
    this.#acquisition = { result, abort }
    return result
  }

  inputReady(): boolean {
    return this.inputChannel.value?.readyState === 'open'
  }

  sendInput(message: DisplayInputMessage) {
    if (this.#refs > 0 && this.inputReady()) this.inputChannel.value?.send(JSON.stringify(message))
  }

  pasteText(text: string, shift = false): boolean {
    return this.sendClipboard(encodeClipboardPaste(text, shift))
  }

  sendClipboard(message: string): boolean {
    if (this.#refs === 0 || !message || !this.inputReady()) return false
    try {
      this.inputChannel.value?.send(message)
      return true
    } catch {
      return false
    }
  }

  /** Closes the link without telling the server: after a sign-out no request would be allowed. */
  dispose() {
    clearTimeout(this.#hiddenReleaseTimer)
    this.#refs = 0
    this.#recovering = false
    this.#reconnectAttempts = 0
    this.#acquisition?.abort.abort()
    this.#acquisition = undefined
    this.#cleanupPeer()
    this.sessionId.value = ''
    this.#show('idle')
  }

  #show(status: DisplayStatus, obstacle?: DisplayObstacle) {
    this.status.value = status
    this.unavailableReason.value = obstacle?.reason ?? ''
    this.errorDetails.value = obstacle?.failure ? apiErrorCorrelation(obstacle.failure) : undefined
    this.prepareProgress.value = undefined
  }

  async #doAcquire(signal: AbortSignal): Promise<boolean> {
    this.#cleanupPeer()
    this.#show('connecting')
    const onProgress = (progress: DisplayPrepareProgress) => (this.prepareProgress.value = progress)
    let obstacle: DisplayObstacle | undefined
    try {
      obstacle = await ensureReady({ botId: this.botId, signal, onProgress })
      signal.throwIfAborted()
      if (!obstacle) return await this.#negotiate(signal)
    } catch (error) {
      obstacle = obstacleOf(error)
    }
    if (signal.aborted) return false
    this.#cleanupPeer()
    this.#show('unavailable', obstacle)
    return false
  }

  async #negotiate(signal: AbortSignal): Promise<boolean> {
    const peer = this.#createPeer()
    const sessionId = await exchangeOffer({
      botId: this.botId,
      peer,
      sessionId: this.sessionId.value,
      signal,
    })
    if (this.peer.value !== peer) {
      deleteSession(this.botId, sessionId)
      return false
    }
    this.sessionId.value = sessionId
    this.prepareProgress.value = undefined
    return true
  }

  #createPeer(): RTCPeerConnection {
    const peer = new RTCPeerConnection()
    const channel = peer.createDataChannel('display-input', { ordered: true })
    channel.binaryType = 'arraybuffer'
    this.peer.value = peer
    this.inputChannel.value = channel
    peer.addTransceiver('video', { direction: 'recvonly' })

    /** Ignores events of a peer that was replaced or closed, which still fires them. */
    const whileCurrent =
      <Event>(handle: (event: Event) => void) =>
      (event: Event) => {
        if (this.peer.value === peer) handle(event)
      }
    const onDrop = whileCurrent(() => this.#handleDrop())
    const onMessage = whileCurrent(({ data }: MessageEvent) => this.#receive(data))
    const onStateChange = whileCurrent(() => this.#followState(peer.connectionState))
    const onTrack = whileCurrent(({ streams, track }: RTCTrackEvent) => {
      this.stream.value = streams[0] ?? new MediaStream([track])
    })
    channel.addEventListener('close', onDrop)
    channel.addEventListener('error', onDrop)
    channel.addEventListener('message', onMessage)
    peer.addEventListener('connectionstatechange', onStateChange)
    peer.addEventListener('track', onTrack)
    return peer
  }

  #receive(data: string | ArrayBuffer) {
    const message = decodeClipboardMessage(data)
    if (message?.type === 'clipboard_error') this.clipboardError.value = message
    if (message?.type !== 'clipboard') return
    this.clipboardText.value = message.text
    this.clipboardRevision.value += 1
  }

  #followState(state: RTCPeerConnectionState) {
    if (DROPPED_STATES.includes(state)) return this.#handleDrop()
    this.status.value = state === 'connected' ? 'connected' : 'connecting'
    if (state !== 'connected') return
    this.#recovering = false
    this.#reconnectAttempts = 0
  }

  #handleDrop() {
    this.#recovering = true
    this.#cleanupPeer()
    this.#show('disconnected')
    this.#scheduleReconnect()
  }

  #scheduleReconnect() {
    if (!this.#recovering || this.#refs === 0 || this.#acquisition || this.#reconnectTimer) return
    const delay = backoffMs(this.#reconnectAttempts, 1000, 30_000)
    this.#reconnectAttempts += 1
    this.#reconnectTimer = setTimeout(() => {
      this.#reconnectTimer = undefined
      void this.acquireConnection()
    }, delay)
  }

  #cancelReconnect() {
    clearTimeout(this.#reconnectTimer)
    this.#reconnectTimer = undefined
  }

  #cleanupPeer() {
    this.#cancelReconnect()
    const channel = this.inputChannel.value
    const peer = this.peer.value
    this.stream.value = undefined
    this.clipboardText.value = ''
    this.clipboardRevision.value = 0
    this.clipboardError.value = undefined
    this.inputChannel.value = undefined
    this.peer.value = undefined
    channel?.close()
    peer?.close()
  }
}
