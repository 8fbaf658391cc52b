import { onDeactivated, ref } from 'vue'

/** Whether a tab's dialog is open. A hidden tab stays alive, so its dialog has to be closed for it. */
export function useTabDialog() {
  const isOpen = ref(false)
  onDeactivated(() => {
    isOpen.value = false
  })
  return isOpen
}
