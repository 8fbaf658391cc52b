import { toast } from '@tavro/ui'
import { computed, proxyRefs, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { fetchSession } from '@/composables/api/useChat.chat-api'
import { apiErrorToastOptions } from '@/lib/api-error-toast'
import { useChatStore } from '@/store/chat-list'
import type { ChatMessage } from '@/store/chat/types'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { asRecord, trimmedText } from '@/utils/records'
import type { ChatPane } from '../useChatPane'

export type ChatFork = ReturnType<typeof useChatFork>

interface ChatForkOptions {
  pane: ChatPane
  composer: { clearError: () => void }
  /** The chat's agent can fork at its newest reply only. */
  isLatestOnly: () => boolean
}

export function messageMatchesForkSource(message: ChatMessage, forkMessageId: string): boolean {
  const externalId = message.role === 'system' ? undefined : message.externalMessageId
  return (
    !!forkMessageId && [message.serverId, message.id, externalId].some((id) => id?.trim() === forkMessageId)
  )
}

const isRuntimeForkable = (message: ChatMessage) => message.role === 'assistant' && !!message.runtimeForkable

/** Forks the pane's chat at a reply, and leads from a fork back to the chat that it came from. */
export function useChatFork({ pane, composer, isLatestOnly }: ChatForkOptions) {
  const { t } = useI18n()
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()

  const canFork = computed(
    () =>
      !pane.streaming &&
      !pane.loadingMessages &&
      !pane.readOnly &&
      chat.chatCanForkFor(pane.target) &&
      (pane.runtimeType === 'model' || isDirectBotAgentRuntime(pane.runtimeType)),
  )
  function isForkableTurn(message: ChatMessage): boolean {
    if (!canFork.value || message.role !== 'assistant') return false
    if (pane.runtimeType !== 'model' && !isRuntimeForkable(message)) return false
    return !isLatestOnly() || message.id === pane.messages.findLast(isRuntimeForkable)?.id
  }

  const forkDialogOpen = ref(false)
  const pendingForkTurnId = ref('')
  function handleForkMessage(turnId: string) {
    composer.clearError()
    if (!turnId.trim()) return
    pendingForkTurnId.value = turnId.trim()
    forkDialogOpen.value = true
  }

  const source = computed(() => {
    const origin = asRecord(pane.session?.metadata?.forked_from)
    const sessionId = trimmedText(origin.session_id)
    if (!sessionId) return undefined
    const title = trimmedText(origin.title) || t('chat.unknownSession')
    return { sessionId, title, forkMessageId: trimmedText(origin.fork_message_id) }
  })
  /** Where the fork point is not among the loaded messages, the divider stands above them all. */
  const divider = computed(() => {
    const [first] = source.value ? pane.messages : []
    if (!source.value || !first) return undefined
    const { forkMessageId } = source.value
    const point = pane.messages.find((message) => messageMatchesForkSource(message, forkMessageId))
    return point ? { after: point.id } : { before: first.id }
  })

  const openingForkSource = ref(false)
  async function handleForkSourceClick() {
    if (!source.value || !pane.botId || openingForkSource.value) return
    const { sessionId, title } = source.value
    const origin = { ...pane.target }
    openingForkSource.value = true
    try {
      await fetchSession(origin.botId, sessionId)
      workbench.openSessionChatFromView({
        viewId: origin.viewId,
        sessionId,
        title,
        expectedSessionId: origin.sessionId,
      })
    } catch (error) {
      toast.error(t('chat.forkSourceUnavailable'), apiErrorToastOptions(error))
    } finally {
      openingForkSource.value = false
    }
  }

  return proxyRefs({
    isForkableTurn,
    forkDialogOpen,
    pendingForkTurnId,
    handleForkMessage,
    closeDialog() {
      forkDialogOpen.value = false
    },
    forkSourceTitle: computed(() => source.value?.title ?? ''),
    dividerBeforeId: computed(() => divider.value?.before),
    dividerAfterId: computed(() => divider.value?.after),
    openingForkSource,
    handleForkSourceClick,
  })
}
