import { computed } from 'vue'
import { useRoute } from 'vue-router'
import { asText } from '@/utils/records'

/** The address of a marketplace page. A value that is given more than once counts as empty. */
export function useMarketRoute() {
  const route = useRoute()
  /** The bot from which the user came, which the install dialog preselects. */
  const botId = computed(() => asText(route.query.botId))
  return {
    botId,
    botQuery: () => (botId.value ? { botId: botId.value } : {}),
    param: (name: string) => asText(route.params[name]),
    query: (name: string) => asText(route.query[name]),
  }
}
