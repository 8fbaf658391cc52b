import type Sortable from 'sortablejs'
import { onWatcherCleanup, type Ref, shallowRef, watch } from 'vue'

/** Lets the rows of a list be dragged by their handles. The rendered list keeps the say over their order. */
export function useQueueDrag(
  list: Readonly<Ref<HTMLElement | null>>,
  rows: () => unknown,
  onMove: (from: number, to: number) => void,
) {
  const sortable = shallowRef<typeof Sortable>()
  /** Set from the pick-up of a row until its release. */
  let drag: { children: Node[]; row: HTMLElement } | undefined
  /** Raised to end a drag in which the rows were replaced. */
  const restarts = shallowRef(0)

  function restoreOrder(element: HTMLElement) {
    if (drag) element.append(...drag.children)
    drag = undefined
  }

  function abandonDrag(element: HTMLElement) {
    if (!drag) return
    drag.row.classList.remove('sortable-chosen', 'sortable-ghost')
    drag.row.style.removeProperty('will-change')
    sortable.value?.ghost?.remove()
    sortable.value?.clone?.remove()
    restoreOrder(element)
  }

  // Before the render, which expects the rows where it left them.
  watch(rows, () => {
    if (!drag || !list.value) return
    abandonDrag(list.value)
    restarts.value += 1
  })

  async function load() {
    try {
      sortable.value = (await import('sortablejs')).default
    } catch (failure) {
      console.warn('[queue] dragging could not be loaded', failure)
    }
  }

  watch(
    [list, sortable, restarts],
    ([element, Library]) => {
      if (!element) return
      if (!Library) {
        void load()
        return
      }
      const instance = Library.create(element, {
        direction: 'vertical',
        animation: 120,
        handle: '[data-queue-handle]',
        draggable: '[data-queue-item]',
        forceFallback: true,
        fallbackOnBody: true,
        onChoose({ item }) {
          drag = { children: [...element.childNodes], row: item }
        },
        onUnchoose() {
          if (Library.active !== instance) drag = undefined
        },
        onEnd({ oldIndex, newIndex }) {
          if (!drag) return
          restoreOrder(element)
          if (oldIndex !== undefined && newIndex !== undefined) onMove(oldIndex, newIndex)
        },
      })
      onWatcherCleanup(() => {
        abandonDrag(element)
        instance.destroy()
      })
    },
    { flush: 'post' },
  )
}
