/** Tracks the sessions that the user has on screen: they are marked read and raise no notification. */
import { useEventListener } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, onScopeDispose, ref, toValue, watch } from 'vue'
import { useUnreadStore } from '@/store/unread'
import { awaitsAnswer } from '@/utils/session-attention'
import { useIsShown } from './kept-alive'

const viewers = new Set<(sessionId: string) => boolean>()

/** Whether the session is on screen in this window right now. */
export const isSessionViewed = (sessionId: string) => [...viewers].some((isViewing) => isViewing(sessionId))

/** Marks the session of a pane as read while `active` holds and the window has the focus. */
export function useSessionViewing(
  sessionId: MaybeRefOrGetter<string | null | undefined>,
  active: MaybeRefOrGetter<boolean>,
) {
  const unread = useUnreadStore()
  /** False while the pane is kept alive in the background. */
  const attached = useIsShown()
  const focusChanges = ref(0)
  const opened = computed(() => (attached.value && toValue(active) && toValue(sessionId)) || null)

  const isViewing = (id: string) =>
    opened.value === id && document.visibilityState === 'visible' && document.hasFocus()
  viewers.add(isViewing)
  onScopeDispose(() => viewers.delete(isViewing))

  const noteFocus = () => void focusChanges.value++
  useEventListener(window, ['focus', 'blur'], noteFocus)
  useEventListener(document, 'visibilitychange', noteFocus)

  const viewedSession = computed(() => {
    void focusChanges.value
    return opened.value && isViewing(opened.value) ? opened.value : null
  })

  /** The session that was just opened. One that the user marked unread stays so until it is opened anew. */
  let justOpened: string | null = null
  watch(opened, (id) => void (justOpened = id), { immediate: true, flush: 'sync' })
  const shownEntry = () => unread.entries.get(viewedSession.value ?? '')
  watch(
    [viewedSession, () => shownEntry()?.attentionAt, () => shownEntry()?.marked],
    ([id, attentionAt, marked]) => {
      if (!id) return
      const isOpening = justOpened === id
      if (isOpening) justOpened = null
      if (attentionAt && !awaitsAnswer(shownEntry()) && (isOpening || !marked)) void unread.markRead(id)
    },
    // At once: the sidebar may be drawn before this pane, and would show the entry for a moment.
    { immediate: true, flush: 'sync' },
  )

  return viewedSession
}
