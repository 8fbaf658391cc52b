import { onActivated, onDeactivated, readonly, ref } from 'vue'
import { useRouter } from 'vue-router'

/**
 * False from the moment another page of the bots area opens until this one is shown again. The settings keep their
 * pages alive; content under `v-if` of this value survives a look at another setting, but starts anew after a bot's page.
 */
export function useBotsAreaVisit() {
  const router = useRouter()
  const isOpen = ref(true)
  onActivated(() => {
    isOpen.value = true
  })
  onDeactivated(() => {
    if (router.currentRoute.value.path.startsWith('/settings/bots')) isOpen.value = false
  })
  return readonly(isOpen)
}
