/**
 * What a chat pane shows, and what may be done there. Every other part of the pane reads it from here: a pane never asks
 * for the window's selection, since several stand side by side.
 */
import { computed, proxyRefs } from 'vue'
import { useRoute } from 'vue-router'
import { useIsShown } from '@/composables/kept-alive'
import { CHAT_ROUTE_NAMES } from '@/constants/chat-routes'
import { useChatStore } from '@/store/chat-list'
import type { ChatViewTarget } from '@/store/chat/types'
import { findLatestPendingChatDecision } from '../components/chat-pending-decision'
import { provideChatViewTarget } from './useChatViewContext'
import { usePendingApprovals } from './composer/usePendingApprovals'

export interface ChatPaneProps {
  /** If it is missing, the pane follows the bot that the window has selected. */
  botId?: string
  /** The tab's id, which is also that of the chat view. */
  tabId?: string
  /** Missing for a chat without a message yet. */
  sessionId?: string | null
  visible?: boolean
  /** This pane is the focused one. */
  active?: boolean
}

export type ChatPane = ReturnType<typeof useChatPane>

export function useChatPane(props: Readonly<ChatPaneProps>) {
  const chat = useChatStore()
  const route = useRoute()

  const botId = computed(() => (props.botId ?? chat.currentBotId ?? '').trim())
  const target = computed<ChatViewTarget>(() => ({
    botId: botId.value,
    sessionId: props.sessionId?.trim() || null,
    viewId: props.tabId?.trim() || 'chat',
  }))
  provideChatViewTarget(target)

  const view = computed(() => chat.chatView(target.value))
  const transcript = computed(() => view.value.transcript)
  const messages = computed(() => transcript.value.visibleMessages.value)
  const loadingMessages = computed(() => transcript.value.loadingMessages.value)
  const initialLoadFailed = computed(() => view.value.initialLoadFailed.value)
  const streaming = computed(() => chat.isChatViewStreaming(target.value))

  const chatTarget = computed(() => chat.chatTargetFor(target.value))
  const session = computed(() => chatTarget.value.session)
  const readOnly = computed(() => chat.chatReadOnlyFor(target.value))
  const summaryUnresolved = computed(() => chatTarget.value.kind === 'session' && !session.value)
  const summaryFailed = computed(
    () =>
      summaryUnresolved.value &&
      chat.visibleSessionSummaryFailed(target.value.botId, target.value.sessionId ?? ''),
  )
  const firstSend = computed(() => chat.firstSendFor(target.value))
  const channelPlatform = computed(() => session.value?.channel_type?.trim().toLowerCase() ?? '')

  const { items: approvals } = usePendingApprovals(() => messages.value)
  const question = computed(() => {
    const decision = findLatestPendingChatDecision(messages.value)
    return decision?.kind === 'user_input' ? decision.userInput : undefined
  })

  // A pane that was put away keeps the inputs it had last.
  const isAttached = useIsShown()

  return proxyRefs({
    botId,
    target,
    isVisible: computed(() => isAttached.value && props.visible !== false),
    isActive: computed(() => isAttached.value && props.active !== false),
    isOnChatPage: computed(() => CHAT_ROUTE_NAMES.has(route.name)),
    bot: computed(() => chat.bots.find(({ id }) => id === botId.value)),

    messages,
    loadingMessages,
    loadingChats: computed(() => chat.loadingChats),
    /** The chat could not start and tries again: no history has been asked for yet. */
    awaitsRetry: computed(() => chat.sessionsLoadFailed),
    loadingOlder: computed(() => transcript.value.loadingOlder.value),
    hasMoreOlder: computed(() => transcript.value.hasMoreOlder.value),
    initialLoadFailed,
    streaming,
    creatingSession: computed(() => chat.isChatViewCreatingSession(target.value)),
    /** The server has not confirmed the last message yet. */
    unacknowledged: computed(() => chat.isChatViewUnacknowledged(target.value)),
    stopping: computed(() => chat.isChatViewStopping(target.value)),

    session,
    sessionId: computed(() => target.value.sessionId ?? session.value?.id ?? ''),
    runtimeType: computed(() => chatTarget.value.runtimeType),
    /** Also true while the kind of the session is not known yet. */
    readOnly,
    summaryUnresolved,
    summaryFailed,
    /** The session is known to be read-only. */
    composerReadOnly: computed(() => readOnly.value && !summaryUnresolved.value),
    channelPlatform,
    isChannelThread: computed(() => channelPlatform.value !== '' && channelPlatform.value !== 'local'),

    firstSend,
    /** A new chat that waits for its first message. It stays one until the server has taken that message. */
    isWelcome: computed(
      () =>
        botId.value !== '' &&
        !readOnly.value &&
        !firstSend.value?.revealed &&
        !target.value.sessionId &&
        !chatTarget.value.sessionId &&
        messages.value.length === 0,
    ),

    approvals,
    question,
  })
}
