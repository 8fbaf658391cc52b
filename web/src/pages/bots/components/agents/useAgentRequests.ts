import type { BotAgent } from '@tavro/sdk'
import { nextTick, onActivated, watch } from 'vue'
import { useRoute } from 'vue-router'
import { useAddressQuery } from '@/composables/useAddressQuery'

interface AgentRequests {
  botId: string
  /** Nothing until the list has been read. */
  agents: () => readonly BotAgent[] | undefined
  openAddDialog: () => void
  openAgent: (agent: BotAgent) => void
}

/** Other screens ask through the address for the add dialog or for one agent. Each request is met once. */
export function useAgentRequests({ botId, agents, openAddDialog, openAgent }: AgentRequests) {
  const route = useRoute()
  const address = useAddressQuery()

  async function meetRequests() {
    // The request may be withdrawn, or the tab put away, by the render that is under way.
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
