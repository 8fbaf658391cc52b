import { type Ref, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import type { ChatPane } from '../useChatPane'
import type { ChatScroll } from './useChatScroll'

/** How far above the view the beginning of the loaded history may be when the next page is fetched. */
const REACH = '200px 0px 0px 0px'

/** Loads older history while the user scrolls towards its beginning, which `sentinel` marks. */
export function useOlderMessages(
  pane: ChatPane,
  scroll: ChatScroll,
  scrollEl: Readonly<Ref<HTMLElement | null>>,
  sentinel: Readonly<Ref<HTMLElement | null>>,
) {
  const chat = useChatStore()

  async function ensureOlderLoaded() {
    if (pane.loadingOlder || !pane.hasMoreOlder || pane.messages.length === 0) return
    scroll.suppressAutoScrollForPrepend()
    try {
      await chat.loadOlderMessages(pane.target)
    } catch (error) {
      console.error('Failed to load older messages:', error)
    }
  }

  const oldestId = () => pane.messages[0]?.id
  watch(oldestId, () => {
    const root = scrollEl.value
    // A browser keeps what is read in place only after something has been scrolled. A turn of the wheel that it hasn't
    // reported yet may lead to the very beginning, so this isn't only for a view that is there already.
    if (root) root.scrollTop += 1
  })
  // A new observer for each page: one that doesn't fill a tall window leaves the sentinel in sight, and the old
  // observer would not report it again.
  watch(
    [scrollEl, sentinel, () => pane.isVisible, oldestId],
    ([root, mark, isVisible], _, onCleanup) => {
      if (!root || !mark || !isVisible) return
      const observer = new IntersectionObserver(
        (entries) => {
          if (entries.at(-1)?.isIntersecting) void ensureOlderLoaded()
        },
        { root, rootMargin: REACH },
      )
      observer.observe(mark)
      onCleanup(() => observer.disconnect())
    },
    { immediate: true, flush: 'post' },
  )
}
