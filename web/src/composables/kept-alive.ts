/** For pages, tabs and panes that stay alive while another one is shown. */
import { getCurrentInstance, onActivated, onDeactivated, readonly, ref } from 'vue'

/** False while the component is deactivated. Unmounting doesn't change it, so a clean-up sees how it was left. */
export function useIsShown() {
  const isShown = ref(true)
  if (getCurrentInstance()) {
    onActivated(() => (isShown.value = true))
    onDeactivated(() => (isShown.value = false))
  }
  return readonly(isShown)
}

/** Like `onActivated`, without the activation that comes with the first mount. */
export function onReturn(act: () => unknown) {
  let wasPutAway = false
  onDeactivated(() => (wasPutAway = true))
  onActivated(() => wasPutAway && act())
}
