import { onActivated, onBeforeUnmount, onDeactivated, readonly, ref } from 'vue'

/** False while the component's tab is put away, and from its removal on. */
export function useIsShown() {
  const isShown = ref(true)
  const hide = () => {
    isShown.value = false
  }
  onActivated(() => {
    isShown.value = true
  })
  onDeactivated(hide)
  onBeforeUnmount(hide)
  return readonly(isShown)
}
