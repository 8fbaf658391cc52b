import { nextTick, onMounted, watch } from 'vue'
import { useRoute } from 'vue-router'

/** Keeps each page's place in the scroller that all share. A new page begins at its top. */
export function usePageScroll(scroller: () => HTMLElement | null | undefined) {
  const route = useRoute()
  const places = new Map<unknown, number>()

  onMounted(() => {
    watch(
      () => route.name,
      async (page, formerPage) => {
        // The former page is still drawn.
        places.set(formerPage, scroller()?.scrollTop ?? 0)
        // The form for a new bot is another one after any other page of the bots.
        if (formerPage === 'bot-new' && route.path.startsWith('/settings/bots')) places.delete(formerPage)
        await nextTick()
        scroller()?.scrollTo({ top: places.get(page) ?? 0 })
      },
      { flush: 'sync' },
    )
  })
}
