import { useMutationObserver, useResizeObserver, useTimeoutFn } from '@vueuse/core'
import { nextTick, onActivated, onDeactivated, onMounted, reactive, ref, type Ref } from 'vue'

const TRIGGER = '[data-slot="tabs-trigger"]'
const MOVING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'Enter', ' '])

/**
 * The place of the mark at the active tab. It slides only after a choice made in the list itself; after a change by
 * the program, a resize or a return to a kept page it takes its new place at once.
 */
export function useTabIndicator(root: Readonly<Ref<HTMLElement | null>>) {
  const box = reactive({ left: 0, top: 0, width: 0, height: 0, ready: false })
  const inMotion = ref(false)
  const pressed = ref(false)
  const motionWindow = useTimeoutFn(() => (inMotion.value = false), 320, { immediate: false })

  function sync() {
    const active = root.value?.querySelector<HTMLElement>(`${TRIGGER}[data-state="active"]`)
    if (!active) {
      box.ready = false
      return
    }
    // Offsets, not boxes on the screen: a dialog is still growing while it opens.
    box.left = active.offsetLeft
    box.top = active.offsetTop
    box.width = active.offsetWidth
    box.height = active.offsetHeight
    box.ready = box.width > 0
    showInFull(active)
  }

  /** A list with more tabs than fit scrolls sideways. */
  function showInFull({ offsetLeft, offsetWidth }: HTMLElement) {
    const list = root.value!
    const furthest = offsetLeft + offsetWidth - list.clientWidth
    list.scrollLeft = Math.min(Math.max(list.scrollLeft, furthest), offsetLeft)
  }

  function armAnimation() {
    inMotion.value = true
    motionWindow.start()
  }
  function resetMotion() {
    motionWindow.stop()
    inMotion.value = false
    pressed.value = false
  }

  onMounted(sync)
  // The row of tabs inside the list is as wide as its tabs: it tells when one grows, as when a count arrives.
  useResizeObserver(() => [root.value, root.value?.lastElementChild as HTMLElement | undefined], sync)
  useMutationObserver(root, () => nextTick(sync), { subtree: true, attributeFilter: ['data-state'] })
  onDeactivated(resetMotion)
  onActivated(() => {
    resetMotion()
    void nextTick(sync)
  })

  return {
    box,
    inMotion,
    pressed,
    onPointerdown(event: PointerEvent) {
      const trigger = (event.target as Element).closest<HTMLElement>(TRIGGER)
      if (trigger) armAnimation()
      pressed.value = trigger?.dataset.state === 'active'
    },
    onKeydown(event: KeyboardEvent) {
      if (MOVING_KEYS.has(event.key)) armAnimation()
    },
    release() {
      pressed.value = false
    },
  }
}
