/** The desktop of a cloud runtime, drawn by an RFB client that is loaded when it is first needed. */
import type RfbClient from '@novnc/novnc'
import { useEventListener } from '@vueuse/core'
import { type Ref, ref, shallowRef, watch } from 'vue'
import { fitsClipboard } from '@/composables/display/clipboard-messages'
import { captureDisplayCanvasSnapshot } from '@/composables/display/display-snapshot'
import { CONTROL, SHIFT } from '@/composables/display/keysyms'
import { useRuntimeDisplayConnection } from '@/composables/display/useRuntimeDisplayConnection'
import { renderI18nMessage } from '@/i18n/catalogs'
import { withTimeLimit } from '@/utils/time-limit'
import type { DisplayTransport, TransportOptions } from './transport'

const RFB_LOAD_LIMIT_MS = 5000
const KEY_V = 0x76

export function useRfbTransport(
  host: Readonly<Ref<HTMLElement | null>>,
  { botId, viewing, releaseInput }: TransportOptions,
): DisplayTransport {
  const connection = useRuntimeDisplayConnection(botId)
  const rfb = shallowRef<RfbClient>()
  const rfbReady = ref(false)
  const cloudClipboardText = ref('')
  const cloudClipboardRevision = ref(0)
  // Kept after the first successful load. A failed load leaves it undefined, so the next connect()
  // tries again.
  let RFB: typeof RfbClient | undefined
  // Set when the client itself reports its end, so that teardownRfb doesn't disconnect it a second
  // time.
  let hasClientEnded = false
  let isClosed = false
  /** The latest mouse event, while a button is down. */
  let press: MouseEvent | undefined

  const canvas = () => host.value?.querySelector('canvas')
  const inputReady = () => rfbReady.value && connection.inputReady()
  const isWanted = () => !isClosed && viewing.value

  // The client class is loaded before the connection is acquired, because attachRfb ignores a
  // socket that arrives without it. The pane can be hidden or closed during the load, hence the
  // repeated isWanted() checks.
  async function connect() {
    if (!isWanted()) return
    try {
      RFB ??= (await withTimeLimit(RFB_LOAD_LIMIT_MS, () => import('@novnc/novnc'))).default
    } catch (error) {
      console.warn('[display] failed to load the RFB client', error)
      if (!isWanted()) return
      connection.disconnect()
      connection.status.value = 'unavailable'
      connection.unavailableReason.value = renderI18nMessage('chat.display.status.unavailable')
      return
    }
    if (isWanted()) await connection.acquireConnection()
  }

  function teardownRfb() {
    const client = rfb.value
    if (!client) return
    // Must come before rfb is cleared: send() reaches the client through rfb, so releases sent
    // later would be lost.
    releaseInput()
    // Cleared before the disconnect, so that the events this causes fail the check in listen.
    rfb.value = undefined
    rfbReady.value = false
    if (!hasClientEnded) client.disconnect()
  }

  function attachRfb(socket: WebSocket | undefined) {
    teardownRfb()
    if (!socket || !host.value || !RFB) return
    const client = new RFB(host.value, socket)
    client.scaleViewport = true
    client.background = 'transparent'
    // The keyboard belongs to the pane's own field, where an input method can work.
    client.focusOnClick = false
    client.viewOnly = !viewing.value
    // A canvas without this attribute can't take the keyboard focus.
    canvas()?.removeAttribute('tabindex')
    hasClientEnded = false

    // Events count only while their client is the current one; a replaced client can no longer
    // change the state.
    const listen = (type: string, handle: (event: Event) => void) =>
      client.addEventListener(type, (event) => rfb.value === client && handle(event))
    listen('connect', () => (rfbReady.value = true))
    listen('disconnect', () => {
      rfbReady.value = false
      hasClientEnded = true
    })
    listen('clipboard', (event) => {
      if (!viewing.value) return
      cloudClipboardText.value = (event as CustomEvent<{ text: string }>).detail.text
      // Counts up even if the same text arrives again, which the text alone would not show.
      cloudClipboardRevision.value += 1
    })
    rfb.value = client
  }

  /** The client reads the pointer from its canvas, and would wait for a mouseup that goes to another window. */
  function releasePointer() {
    if (!press) return
    const release = { clientX: press.clientX, clientY: press.clientY, bubbles: true, cancelable: true }
    // Cleared before the dispatch, so followMouse ignores the event if it comes back through the
    // canvas.
    press = undefined
    // During a drag the client listens on the window, passes events on to its canvas, and ends the drag on this one.
    window.dispatchEvent(new MouseEvent('mouseup', release))
  }

  // Fills the remote clipboard, then types Control+V, or Control+Shift+V with `shift`. Returns
  // false, with nothing sent, if input isn't possible or the text doesn't fit.
  function pasteText(text: string, shift: boolean): boolean {
    const client = rfb.value
    if (!client || client.viewOnly || !inputReady() || !fitsClipboard(text)) return false
    // Keys that are still held would otherwise join the shortcut.
    releaseInput()
    client.clipboardPasteFrom(text)
    const modifiers = shift ? [CONTROL, SHIFT] : [CONTROL]
    for (const keysym of modifiers) client.sendKey(keysym, null, true)
    // Without a third argument, sendKey presses and releases the key.
    client.sendKey(KEY_V, null)
    for (const keysym of modifiers.toReversed()) client.sendKey(keysym, null, false)
    return true
  }

  function followMouse(event: MouseEvent) {
    // Only a mousedown starts a press; later events replace it while buttons are down. Releasing
    // one of two held buttons leaves `buttons` above 0, so the press goes on.
    if (press || event.type === 'mousedown') press = event.buttons ? event : undefined
  }
  // Capturing sees the events even if a handler on the canvas stops them.
  useEventListener(host, ['mousedown', 'mousemove', 'mouseup'], followMouse, { capture: true })

  // With sync the client takes the socket during its assignment, not a tick later, when events
  // could already have passed.
  watch(connection.socket, attachRfb, { flush: 'sync' })
  // Runs after rendering, so that a pane that is being hidden can still release its keys.
  watch(
    viewing,
    (isViewing, wasViewing) => {
      if (rfb.value) rfb.value.viewOnly = !isViewing
      if (isViewing) {
        connection.addRef()
        void connect()
      } else if (wasViewing) {
        // Gives back the reference taken when viewing began. A first run with viewing false has
        // taken none, and wasViewing is undefined then.
        connection.removeRef()
      }
    },
    { immediate: true, flush: 'post' },
  )

  return {
    status: connection.status,
    unavailableReason: connection.unavailableReason,
    errorDetails: connection.errorDetails,
    sessionId: connection.sessionId,
    surfaceReady: rfbReady,
    inputChannel: rfb,
    clipboardText: cloudClipboardText,
    clipboardRevision: cloudClipboardRevision,
    inputReady,
    connect,
    pasteText,
    releasePointer,
    send(message) {
      // Messages other than keys are dropped, since the client reads the mouse from its canvas
      // itself.
      if (message.type === 'key' && inputReady()) rfb.value?.sendKey(message.keysym, null, message.down)
    },
    captureSnapshot() {
      const picture = canvas()
      return picture && rfbReady.value ? captureDisplayCanvasSnapshot(picture) : undefined
    },
    close() {
      // Set first, so that a load still under way doesn't acquire a connection afterwards.
      isClosed = true
      connection.disconnect()
    },
  }
}
