import { nextTick, onMounted, watch } from 'vue'
import { useRoute } from 'vue-router'

/** The pages share one scroller: each begins where it was left, a new one at its top. */
export function usePageScroll(scroller: () => HTMLElement | null | undefined) {
  const route = useRoute()
  const places = new Map<unknown, number>()

  onMounted(() => {
    watch(
      () => route.name,
      async (page, formerPage) => {
        // The former page still stands there.
        places.set(formerPage, scroller()?.scrollTop ?? 0)
        await nextTick()
        scroller()?.scrollTo({ top: places.get(page) ?? 0 })
      },
      { flush: 'sync' },
    )
  })
}
