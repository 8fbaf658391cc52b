import { toast } from '@tavro/ui'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { CHAT_ROUTE_NAMES } from '@/constants/chat-routes'
import { useChatStore } from '@/store/chat-list'
import { type ComposerPrefillOutcome, useComposerPrefillStore } from '@/store/composer-prefill'

/** Puts a prompt into a bot's composer, for the user to change and send. Never sends it. */
export function useComposerPrefill() {
  const { t } = useI18n()
  const router = useRouter()
  const chat = useChatStore()
  const prefill = useComposerPrefillStore()

  async function prefillComposer(
    text: string,
    options: { botId?: string } = {},
  ): Promise<ComposerPrefillOutcome | 'no-bot'> {
    if (chat.bots.length === 0) await chat.refreshBots()
    const botId = options.botId || chat.currentBotId || chat.bots[0]?.id
    if (!botId) {
      toast.info(t('chatExamples.noBot'), {
        action: { label: t('chatExamples.createBot'), onClick: () => router.push({ name: 'bot-new' }) },
      })
      return 'no-bot'
    }
    // Request it before the navigation, so that the pane finds it when it is set up.
    const outcome = prefill.request(botId, text)
    const isThere = CHAT_ROUTE_NAMES.has(router.currentRoute.value.name) && botId === chat.currentBotId
    if (!isThere) await router.push({ name: 'bot', params: { botName: botId } })
    return outcome
  }

  return { prefillComposer }
}
