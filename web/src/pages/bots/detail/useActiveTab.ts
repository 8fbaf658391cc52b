import { computed, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { useAddressQuery } from '@/composables/useAddressQuery'
import { useCompactShell } from '@/utils/environment'
import { type BotTab, resolveTab, type TabPlace } from './tabs'

/** Moves to another tab of the bot's page without a new history entry. */
export function useGoToTab() {
  const address = useAddressQuery()
  return ({ tab, section }: TabPlace) => {
    address.write('tab', tab)
    address.write('section', section)
  }
}

/** The open tab, which the address names. A tab that the user may not see never opens, not even for a moment. */
export function useActiveTab(tabs: () => BotTab[]) {
  const route = useRoute()
  const router = useRouter()
  const address = useAddressQuery()
  const isCompact = useCompactShell()
  const go = useGoToTab()

  const asked = computed(() => address.read('tab'))
  const place = computed(() => resolveTab(asked.value, tabs()))
  watch(
    place,
    ({ tab, section }) => {
      if (!asked.value || asked.value === tab) return
      address.write('tab', tab)
      if (section) address.write('section', section)
    },
    { immediate: true },
  )

  /** Whether the tab was opened from the list of a narrow window, which is then one step back in the history. */
  let cameFromList = false
  const isOpen = computed(() => asked.value !== '')
  watch([isOpen, () => route.params.botName], ([open, bot], [, formerBot]) => {
    if (!open || bot !== formerBot) cameFromList = false
  })

  function select({ tab, section }: TabPlace) {
    if (!isCompact.value) return go({ tab, section })
    cameFromList = true
    void router.push({ query: { ...address.comingQuery(), tab, section } })
  }

  function close() {
    if (cameFromList) router.back()
    else address.write('tab', undefined)
  }

  return { activeTab: computed(() => place.value.tab), isOpen, select, close }
}
