import { type Ref, ref, watch } from 'vue'

/** The place of a turn. `top` is where it begins in the window. */
export type ItemPlace = { id: string; top: number }

interface ItemVisibilityOptions {
  element: Readonly<Ref<HTMLElement | null>>
  /** Whether the turn may be on screen; only then is it watched. */
  isNear: Readonly<Ref<boolean>>
  id: () => string
  report: (visible: boolean, place: ItemPlace) => void
}

const TOP_SHIFT_PX = 48

/** Tells the pane which turns are on screen, and where. */
export function useItemVisibility({ element, isNear, id, report }: ItemVisibilityOptions) {
  const visible = ref(false)

  watch([element, isNear], ([turn, near], _, onCleanup) => {
    visible.value = false
    if (!turn || !near) return
    // A tenth of the turn, say, would never be on screen when a long reply is read in a low pane.
    const observer = new IntersectionObserver((entries) => (visible.value = entries.at(-1)!.isIntersecting))
    observer.observe(turn)
    onCleanup(() => observer.disconnect())
  })
  watch(
    [id, visible],
    ([nextId, isShown], [previousId]) => {
      if (previousId !== undefined && previousId !== nextId) report(false, { id: previousId, top: 0 })
      // Measuring a turn that has gone far would lay out the whole run that the browser is passing over.
      const top = isNear.value ? element.value?.getBoundingClientRect().top : undefined
      report(isShown, { id: nextId, top: (top ?? 0) - TOP_SHIFT_PX })
    },
    { immediate: true },
  )
}
