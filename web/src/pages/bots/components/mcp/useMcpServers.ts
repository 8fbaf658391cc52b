import { getBotsByBotIdMcp, type McpServer } from '@tavro/sdk'
import { shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { onReturn } from '@/composables/kept-alive'
import { toastApiError } from '@/lib/api-error-toast'
import { createGeneration } from '@/utils/generation'

/** A bot's MCP servers. Their configurations hold secrets, so they stay out of the query cache, which is stored. */
export function useMcpServers(botId: string) {
  const { t } = useI18n()
  /** Undefined until the first answer. */
  const servers = shallowRef<McpServer[]>()
  const failure = shallowRef<unknown>()
  const reads = createGeneration()

  async function loadList() {
    const isCurrent = reads.supersede()
    failure.value = undefined
    try {
      const { data } = await getBotsByBotIdMcp({ path: { bot_id: botId }, throwOnError: true })
      if (isCurrent()) servers.value = data.items ?? []
    } catch (error) {
      if (!isCurrent()) return
      failure.value = error
      // Without a list, the tab shows the failure in its place.
      if (servers.value) toastApiError(error, t('mcp.loadFailed'))
    }
  }
  void loadList()

  // A backup may have been imported on another tab.
  onReturn(loadList)

  return { servers, failure, loadList }
}
