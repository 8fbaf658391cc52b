import { nextTick, watch, type WatchSource } from 'vue'

/**
 * A control that is disabled while its work runs drops the focus to the page. This gives it back afterwards,
 * unless the reader has gone elsewhere meanwhile.
 */
export function useFocusReturn(control: () => HTMLElement | undefined, isDisabled: WatchSource<boolean>) {
  let hadFocus = false
  watch(isDisabled, async (disabled) => {
    if (disabled) {
      hadFocus = document.activeElement === control()
      return
    }
    await nextTick()
    if (hadFocus && document.activeElement === document.body) control()?.focus({ preventScroll: true })
  })
}
