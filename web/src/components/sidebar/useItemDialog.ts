import { computed, shallowReactive, shallowRef } from 'vue'
import { toastApiError } from '@/lib/api-error-toast'
import { asRecord } from '@/utils/records'

const identityOf = (item: unknown) => asRecord(item).id ?? item

/** A dialog about one item of a list. It stays open until its action has succeeded, and reports a failure. */
export function useItemDialog<Item>(act: (item: Item) => Promise<unknown>, failureText: () => string) {
  const open = shallowRef(false)
  /** Kept after closing: the dialog still names it while it fades. */
  const item = shallowRef<Item>()
  /** The items whose actions run. The dialog may show another one by then, but the same one has to wait. */
  const running = shallowReactive(new Set<unknown>())
  const isRunning = computed(() => running.has(identityOf(item.value)))

  async function confirm() {
    const target = item.value
    if (target === undefined || !open.value || isRunning.value) return
    running.add(identityOf(target))
    try {
      await act(target)
      // The dialog may have been closed, and opened for another item, meanwhile.
      if (item.value === target) open.value = false
    } catch (failure) {
      toastApiError(failure, failureText())
    } finally {
      running.delete(identityOf(target))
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
