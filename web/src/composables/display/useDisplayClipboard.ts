/**
 * Joins this computer's clipboard and the desktop's. A browser writes the clipboard during a gesture only, and the
 * desktop's text comes later: so a copy starts the write at once, with content that the desktop's next update fills.
 */
import { toast } from '@tavro/ui'
import { onScopeDispose, type Ref, watch } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { createGeneration } from '@/utils/generation'
import { fitsClipboard } from './clipboard-messages'

const COPY_ARMED_MS = 5000
const COPY_DENIED = 'chat.display.clipboard.copyDenied'

export interface DisplayClipboardLink {
  /** Only its identity counts: another value is another link. */
  inputChannel: Readonly<Ref<unknown>>
  clipboardText: Readonly<Ref<string>>
  /** Rises with every update from the desktop; 0 before the first. */
  clipboardRevision: Readonly<Ref<number>>
  inputReady: () => boolean
  pasteText: (text: string, shift: boolean) => boolean
}

interface ArmedCopy {
  /** Armed by a pointer gesture, which may not have selected anything. */
  pointer: boolean
  received: boolean
  fill: (text: string) => void
  cancel: () => void
}

const showError = (key: string) => toast.error(renderI18nMessage(key))

/** Undefined when the browser doesn't know this permission. */
async function queryWritePermission(): Promise<PermissionStatus | undefined> {
  const descriptor = { name: 'clipboard-write' as PermissionName, allowWithoutGesture: true }
  try {
    return await navigator.permissions.query(descriptor)
  } catch {
    return undefined
  }
}

function copyObstacle(): string | undefined {
  if (!window.isSecureContext) return 'chat.display.clipboard.copyRequiresSecureContext'
  const canWrite = typeof navigator.clipboard?.write === 'function' && typeof ClipboardItem === 'function'
  return canWrite ? undefined : 'chat.display.clipboard.copyUnsupported'
}

export function useDisplayClipboard(connection: DisplayClipboardLink, isActive: () => boolean) {
  /** Advanced by every copy, paste, update and change of link or view: a mirror that began earlier gives up. */
  const changes = createGeneration()
  const lifetime = new AbortController()
  let armed: ArmedCopy | undefined
  let armedTimer: ReturnType<typeof setTimeout> | undefined
  /** False when the page may write at any time: selections are mirrored instead. */
  let pointerCopyEnabled = true

  const isUsable = () => isActive() && connection.inputReady()

  function disarm() {
    clearTimeout(armedTimer)
    armed?.cancel()
    armed = undefined
  }

  function startOver() {
    changes.advance()
    disarm()
  }

  async function arm(pointer: boolean) {
    const copy: ArmedCopy = { pointer, received: false, fill() {}, cancel() {} }
    const content = new Promise<Blob>((resolve, reject) => {
      copy.fill = (text) => resolve(new Blob([text], { type: 'text/plain' }))
      copy.cancel = () => reject(new Error('Copy gesture expired'))
    })
    content.catch(() => {}) // Cancelling is the usual end of a gesture that copied nothing.
    armed = copy
    armedTimer = setTimeout(() => {
      disarm()
      if (copy.received) showError(COPY_DENIED)
    }, COPY_ARMED_MS)
    try {
      await navigator.clipboard.write([new ClipboardItem({ 'text/plain': content })])
    } catch {
      if (armed === copy && (!pointer || copy.received)) showError(COPY_DENIED)
    }
    if (armed === copy) disarm()
  }

  function prepareRemoteCopy(pointer = false) {
    if (!isUsable() || !document.hasFocus()) return
    if (pointer && armed && (!armed.pointer || armed.received)) return
    startOver()
    const obstacle = copyObstacle()
    if (!obstacle) void arm(pointer)
    else if (!pointer) showError(obstacle)
  }

  /** Arms a copy at a pointer gesture. `continuing`: the gesture ends, and keeps the copy that its beginning armed. */
  function preparePointerCopy(continuing = false) {
    if (continuing && armed) return
    if (pointerCopyEnabled && navigator.userActivation?.isActive !== false) prepareRemoteCopy(true)
  }

  function cancelPointerCopy() {
    if (armed?.pointer) disarm()
  }

  async function mirror(text: string) {
    const isUnchanged = changes.begin()
    const isCurrent = () => isUnchanged() && isUsable() && document.hasFocus() && !armed
    if (!isCurrent()) return
    const permission = await queryWritePermission()
    if (permission?.state !== 'granted' || !isCurrent()) return
    await navigator.clipboard.writeText(text).catch(() => {}) // The user did not ask for this copy.
  }

  function receive(revision: number) {
    if (revision === 0 || !isUsable()) return
    changes.advance()
    const text = connection.clipboardText.value
    if (!fitsClipboard(text)) {
      disarm()
      showError('errors.workspace.display_clipboard_too_large')
      return
    }
    if (!document.hasFocus()) cancelPointerCopy()
    if (armed && !armed.received) {
      armed.received = true
      armed.fill(text)
    } else {
      void mirror(text)
    }
  }

  function pasteText(text: string, shift = false) {
    startOver()
    if (isUsable() && !connection.pasteText(text, shift)) showError('chat.display.clipboard.pasteFailed')
  }

  async function followPermission() {
    const permission = await queryWritePermission()
    if (!permission || lifetime.signal.aborted) return
    const update = () => (pointerCopyEnabled = permission.state !== 'granted')
    update()
    permission.addEventListener('change', update, { signal: lifetime.signal })
  }

  void followPermission()
  watch(connection.clipboardRevision, receive, { flush: 'sync' })
  watch([isActive, () => connection.inputChannel.value], startOver, { flush: 'sync' })
  onScopeDispose(() => {
    lifetime.abort()
    startOver()
  })

  return { prepareRemoteCopy, preparePointerCopy, cancelPointerCopy, pasteText }
}
