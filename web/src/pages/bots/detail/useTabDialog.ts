import { onDeactivated, ref } from 'vue'

/** The open flag of a tab's dialog. It closes with the tab, which stays alive while hidden. */
export function useTabDialog() {
  const isOpen = ref(false)
  onDeactivated(() => {
    isOpen.value = false
  })
  return isOpen
}
