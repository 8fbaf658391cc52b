import type { BotAgent } from '@tavro/sdk'
import { nextTick, onActivated, watch } from 'vue'
import { useRoute } from 'vue-router'
import { useAddressQuery } from '@/composables/useAddressQuery'

interface AgentRequests {
  botId: string
  /** Undefined until the list has been read. */
  agents: () => readonly BotAgent[] | undefined
  openAddDialog: () => void
  openAgent: (agent: BotAgent) => void
}

/** Opens the add dialog or an agent when another screen asks for it in the address, once for each request. */
export function useAgentRequests({ botId, agents, openAddDialog, openAgent }: AgentRequests) {
  const route = useRoute()
  const address = useAddressQuery()

  async function meetRequests() {
    // The render that is under way may withdraw the request or hide the tab.
    await nextTick()
    if (!address.isShown() || route.name !== 'bot-detail' || address.read('tab') !== 'agents') return
    const { addAgent, openAgent: wantedId } = address.comingQuery()
    // The dialog suggests a name that is still free, so it waits for the list too.
    if (addAgent === botId && agents()) {
      openAddDialog()
      address.write('addAgent', undefined)
    }
    const wanted = agents()?.find(({ id }) => id && id === wantedId)
    if (wanted) {
      openAgent(wanted)
      address.write('openAgent', undefined)
    }
  }

  watch([() => route.fullPath, agents], meetRequests, { immediate: true, flush: 'post' })
  onActivated(meetRequests)
}
