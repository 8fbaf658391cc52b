import { computed } from 'vue'
import { useRouter } from 'vue-router'

/**
 * False from the moment another page of the bots area opens until this one is shown again. The settings keep their
 * pages alive; content under `v-if` of this value survives a look at another setting, but starts anew after a bot's page.
 */
export function useBotsAreaVisit() {
  const { currentRoute } = useRouter()
  const { name: ownName } = currentRoute.value
  return computed((isOpen = true) => {
    const { name, path } = currentRoute.value
    return name === ownName || (isOpen && !path.startsWith('/settings/bots'))
  })
}
