import { useQueryCache } from '@pinia/colada'
import { type BotRecord, getBots } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { nextTick } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { botQueryKey, noteFormerName } from '@/composables/api/fetch-bot'
import { useDeleteBot } from '@/composables/api/useDeleteBot'
import { useAddressQuery } from '@/composables/useAddressQuery'
import { toastApiError } from '@/lib/api-error-toast'
import { pageAddressOf } from '@/lib/page-address'
import { refreshQueries } from '@/lib/refresh-queries'
import { useChatStore } from '@/store/chat-list'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

/** Renames, imports and deletes a bot: the changes after which the page's address no longer fits. */
export function useBotMoves(botId: string) {
  const { t } = useI18n()
  const router = useRouter()
  const address = useAddressQuery()
  const cache = useQueryCache()
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()
  const { mutateAsync: deleteBot, isLoading: isDeleting } = useDeleteBot(botId)

  async function followRename(saved: BotRecord, formerName: string) {
    const botName = saved.name || botId
    noteFormerName(botId, formerName)
    // Without this entry the page would have no bot for a moment, and remove the field in which the user is typing.
    cache.setQueryData(botQueryKey(botName), saved)
    const { name, params } = router.currentRoute.value
    if (name === 'bot-detail' && params.botName === formerName) {
      await pageAddressOf(router).rename({ name, params: { botName } })
      await nextTick()
    }
    for (const entry of cache.getEntries({ key: botQueryKey(formerName), active: false })) cache.remove(entry)
    void chat.refreshBots()
  }

  async function handleBackupImported(importedId: string | undefined) {
    void chat.refreshBots()
    if (importedId === botId) return refreshQueries(cache, ['bot'])
    const listed = importedId ? (await getBots()).data?.items : undefined
    const botName = listed?.find(({ id }) => id === importedId)?.name?.trim()
    // The user may be busy on another page by now.
    if (!address.isShown()) return
    await router.push(botName ? { name: 'bot-detail', params: { botName } } : { name: 'bots' })
  }

  async function handleDeleteBot() {
    const { path } = router.currentRoute.value
    try {
      await deleteBot()
    } catch (error) {
      toastApiError(error, t('bots.lifecycle.deleteFailed'))
      return
    }
    // Unsaved edits of the bot's files can't be reached any more, and would make every quit ask about them.
    workbench.resetBot(botId)
    void chat.refreshBots()
    if (router.currentRoute.value.path === path) await router.push({ name: 'bots' })
    toast.success(t('bots.deleteSuccess'))
  }

  return { followRename, handleBackupImported, handleDeleteBot, isDeleting }
}
