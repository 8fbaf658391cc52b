import { type Ref, ref, watch } from 'vue'

/** Where a turn begins, in the window. */
export type ItemPlace = { id: string; top: number }

interface ItemVisibilityOptions {
  element: Readonly<Ref<HTMLElement | null>>
  id: () => string
  isScrolling: () => boolean
  report: (visible: boolean, place: ItemPlace) => void
}

const TOP_SHIFT_PX = 48
const VISIBLE_SHARE = 0.1

/** One observer for every turn of the page: each has only itself to look at. */
const listeners = new WeakMap<Element, (visible: boolean) => void>()
let observer: IntersectionObserver | undefined

function watchVisibility(element: Element, listener: (visible: boolean) => void) {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const entry of entries) listeners.get(entry.target)?.(isVisible(entry))
    },
    { threshold: [0, VISIBLE_SHARE] },
  )
  listeners.set(element, listener)
  observer.observe(element)
  return () => observer?.unobserve(element)
}

function isVisible({
  isIntersecting,
  intersectionRatio,
  boundingClientRect,
  rootBounds,
}: IntersectionObserverEntry) {
  // A tenth of a very long reply fills the window, or never fits into it.
  const isLong = boundingClientRect.height * VISIBLE_SHARE > (rootBounds?.height ?? Infinity) / 2
  return isIntersecting && (isLong || intersectionRatio >= VISIBLE_SHARE)
}

/** Tells the pane which turns are on screen, and where. */
export function useItemVisibility({ element, id, isScrolling, report }: ItemVisibilityOptions) {
  const visible = ref(false)

  watch(element, (shown, _, onCleanup) => {
    visible.value = false
    if (shown) onCleanup(watchVisibility(shown, (isShown) => (visible.value = isShown)))
  })
  watch(
    [id, visible, isScrolling],
    ([nextId, isShown], [previousId]) => {
      if (previousId !== undefined && previousId !== nextId) report(false, { id: previousId, top: 0 })
      report(isShown, { id: nextId, top: (element.value?.getBoundingClientRect().top ?? 0) - TOP_SHIFT_PX })
    },
    { immediate: true },
  )
}
