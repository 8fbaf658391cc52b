import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'

/** Less than this out of sight is rounding, not content. */
const FADE_THRESHOLD_PX = 2

/** The scrolling of a tab strip: by a vertical wheel too, with a fade at each end beyond which there are more tabs. */
export function useStripScroll(scroller: Readonly<Ref<HTMLElement | null>>) {
  const scrollFadeLeft = shallowRef(false)
  const scrollFadeRight = shallowRef(false)

  function updateFades() {
    const { scrollLeft = 0, clientWidth = 0, scrollWidth = 0 } = scroller.value ?? {}
    scrollFadeLeft.value = scrollLeft > FADE_THRESHOLD_PX
    scrollFadeRight.value = scrollLeft + clientWidth < scrollWidth - FADE_THRESHOLD_PX
  }

  function revealActiveTab() {
    scroller.value
      ?.querySelector('[data-group-active]:not(.wb-tab-leave-active)')
      ?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    updateFades()
  }

  function scrollSideways(event: WheelEvent) {
    const strip = event.currentTarget as HTMLElement
    if (strip.scrollWidth <= strip.clientWidth || Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return
    event.preventDefault()
    strip.scrollLeft += event.deltaY
  }

  useEventListener(scroller, 'scroll', updateFades, { passive: true })
  useEventListener(scroller, 'wheel', scrollSideways, { passive: false })
  useResizeObserver(
    computed(() => [scroller.value, scroller.value?.querySelector<HTMLElement>('.workbench-tab-track')]),
    updateFades,
  )

  return { scrollFadeLeft, scrollFadeRight, updateFades, revealActiveTab }
}
