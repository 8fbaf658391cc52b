import { nextTick, onActivated, onDeactivated, ref, watch } from 'vue'
import { activeKeyboardDialog, isKeyboardElementVisible } from '@/lib/keyboard-gate'

/** These attributes, on the field or around it, can hinder the focus. A change is worth another attempt. */
const HINDERING_ATTRIBUTES = ['style', 'class', 'hidden', 'aria-hidden', 'disabled', 'readonly']

export interface ComposerKeyboardFocusOptions {
  /** The text field, or what stands in its place. */
  textarea: () => HTMLElement | null
  /** The pane is the active one, and on screen. */
  enabled: () => boolean
  /** The composer can take text at all. */
  available: () => boolean
  ready?: () => boolean
  /** Names the chat that the pane shows: a request for one chat is not kept for the next. */
  owner: () => string
  request: () => boolean
  consumeRequest: () => void
}

/** Focuses the composer when the workbench asks for that, as soon as the composer can take the focus. */
export function useComposerKeyboardFocus(options: ComposerKeyboardFocusOptions) {
  const { textarea, enabled, available, ready = () => true, owner, request, consumeRequest } = options
  const pending = ref(false)
  const activations = ref(0)

  function giveUp() {
    pending.value = false
  }
  watch(owner, giveUp, { flush: 'sync' })
  watch(available, (isAvailable) => isAvailable || giveUp(), { flush: 'sync' })
  watch(
    enabled,
    (isEnabled) => {
      if (isEnabled) return
      giveUp()
      if (request()) consumeRequest()
    },
    { flush: 'sync' },
  )
  watch(
    [request, enabled, available],
    ([isRequested, isEnabled, isAvailable]) => {
      if (!isRequested || (isAvailable && !isEnabled)) return
      consumeRequest()
      pending.value = isAvailable
    },
    { immediate: true, flush: 'sync' },
  )
  onDeactivated(giveUp)
  // A pane that comes back on screen has other ancestors to watch.
  onActivated(() => (activations.value += 1))

  function attempt(field: HTMLElement) {
    if (!pending.value || !enabled() || !available() || !ready()) return
    if (activeKeyboardDialog()) return giveUp()
    if (!isKeyboardElementVisible(field) || field.matches(':disabled, [readonly]')) return
    field.focus({ preventScroll: true })
    if (document.activeElement === field) giveUp()
  }

  watch(
    [pending, () => pending.value && textarea(), ready, activations],
    async (_now, _before, onCleanup) => {
      let hasEnded = false
      const changes = new MutationObserver(async () => {
        await nextTick()
        const field = textarea()
        if (field && !hasEnded) attempt(field)
      })
      onCleanup(() => {
        hasEnded = true
        changes.disconnect()
      })

      await nextTick()
      const field = textarea()
      if (hasEnded || !pending.value || !field) return
      for (let each: Element | null = field; each; each = each.parentElement) {
        changes.observe(each, { attributeFilter: HINDERING_ATTRIBUTES })
      }
      attempt(field)
    },
    { immediate: true, flush: 'post' },
  )
}
