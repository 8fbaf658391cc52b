import { computed, shallowRef } from 'vue'
import { toastApiError } from '@/lib/api-error-toast'

/**
 * A dialog about one item of a list. It stays open until its action has succeeded, and reports a failure. Another item
 * may be in the dialog by then, so `failureText` should name the one that it gets.
 */
export function useItemDialog<Item>(
  act: (item: Item) => Promise<unknown>,
  failureText: (item: Item) => string,
) {
  const open = shallowRef(false)
  /** Kept after closing: the dialog still names it while it fades. */
  const item = shallowRef<Item>()
  /** The item whose action runs. The dialog may show another one by then. */
  const running = shallowRef<Item>()
  const isRunning = computed(() => running.value !== undefined && running.value === item.value)

  async function confirm() {
    const target = item.value
    if (target === undefined || !open.value || isRunning.value) return
    running.value = target
    try {
      await act(target)
      // The dialog may have been closed, and opened for another item, meanwhile.
      if (item.value === target) open.value = false
    } catch (failure) {
      toastApiError(failure, failureText(target))
    } finally {
      if (running.value === target) running.value = undefined
    }
  }

  return {
    open,
    item: computed(() => item.value),
    isRunning,
    show(next: Item) {
      item.value = next
      open.value = true
    },
    confirm,
  }
}
