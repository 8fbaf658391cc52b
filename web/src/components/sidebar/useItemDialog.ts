import { computed, shallowRef } from 'vue'
import { toastApiError } from '@/lib/api-error-toast'

/** A dialog about one item of a list. It stays open until its action has succeeded, and reports a failure. */
export function useItemDialog<Item>(act: (item: Item) => Promise<unknown>, failureText: () => string) {
  const open = shallowRef(false)
  /** Kept after closing: the dialog still names it while it fades. */
  const item = shallowRef<Item>()
  const isRunning = shallowRef(false)

  async function confirm() {
    const target = item.value
    if (target === undefined || !open.value || isRunning.value) return
    isRunning.value = true
    try {
      await act(target)
      // The dialog may have been closed, and opened for another item, meanwhile.
      if (item.value === target) open.value = false
    } catch (failure) {
      toastApiError(failure, failureText())
    } finally {
      isRunning.value = false
    }
  }

  return {
    open,
    item: computed(() => item.value),
    isRunning: computed(() => isRunning.value),
    show(next: Item) {
      item.value = next
      open.value = true
    },
    confirm,
  }
}
