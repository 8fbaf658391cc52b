import { useEventListener } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import type { createToastStore } from './store'

/**
 * Stops the countdowns while the user reads: the pointer or the focus is on a toast, or the page is hidden.
 * A toast that goes away under the pointer sends no leave event, so only toasts still listed count.
 */
export function useToastAttention(store: ReturnType<typeof createToastStore>) {
  let pointedAt: string | undefined
  let focused: string | undefined
  let returnFocusTo: HTMLElement | undefined

  const isListed = (id: string | undefined) => store.toasts.some((toast) => toast.id === id)

  function settle() {
    if (document.hidden || isListed(pointedAt) || isListed(focused)) store.pause()
    else store.resume()
  }

  watch(
    () => [...store.toasts],
    () => {
      const lostPointer = pointedAt !== undefined && !isListed(pointedAt)
      const lostFocus = focused !== undefined && !isListed(focused)
      if (lostPointer) pointedAt = undefined
      if (lostFocus) {
        focused = undefined
        returnFocusTo?.focus()
      }
      // A new toast counts down at once, also while the user reads another, but not while nobody sees it.
      if (lostPointer || lostFocus || document.hidden) settle()
    },
  )
  useEventListener(document, 'visibilitychange', settle)
  onScopeDispose(() => store.resume())

  return {
    pointerenter(id: string) {
      pointedAt = id
      settle()
    },
    pointerleave(id: string) {
      if (pointedAt === id) pointedAt = undefined
      settle()
    },
    focusin(id: string, event: FocusEvent) {
      const from = event.relatedTarget
      if (focused === undefined) returnFocusTo = from instanceof HTMLElement ? from : undefined
      focused = id
      settle()
    },
    focusout(id: string, event: FocusEvent) {
      const stays = (event.currentTarget as Element).contains(event.relatedTarget as Node | null)
      // Removing the focused toast also fires this event; the list then still decides where the focus goes.
      if (stays || !isListed(id)) return
      if (focused === id) focused = undefined
      settle()
    },
  }
}
