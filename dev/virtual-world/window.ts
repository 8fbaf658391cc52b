import { effectScope, ref, watch } from 'vue'
import { connectWebSocket } from '@/composables/api/useChat.ws'
import { useRetryingStream } from '@/composables/useRetryingStream'
import { createChat } from '@/store/chat/assembly'
import type { ChatSurroundings } from '@/store/chat/assembly'
import type { ChatSelection } from '@/store/chat/types'
import type { Network } from './network'

const query = (values: Record<string, string | number | undefined | null>) => {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== null)
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
}

const noExternalAgents = () => Promise.reject(new Error('The virtual world has no external agents'))

function apiOver(network: Network): ChatSurroundings['api'] {
  const call = network.request.bind(network)
  const sessionPath = (botId: string, sessionId: string) => `/bots/${botId}/sessions/${sessionId}`
  return {
    fetchBots: async () => (await call<{ items: never[] }>('GET', '/bots')).items,
    async fetchSessions(botId, { cursor, workdirId, limit = 50 } = {}) {
      const search = query({ cursor, workdir_id: workdirId, limit })
      const page = await call<{ items: never[]; next_cursor: string }>(
        'GET',
        `/bots/${botId}/sessions?${search}`,
      )
      return { items: page.items, nextCursor: page.next_cursor || null }
    },
    fetchSession: (botId, id) => call('GET', sessionPath(botId, id)),
    deleteSession: (botId, id) => call('DELETE', sessionPath(botId, id)),
    updateSessionTitle: (botId, id, title) => call('PATCH', sessionPath(botId, id), { title }),
    forkSessionFromTurn: (botId, id, turn_id, { title } = {}) =>
      call('POST', `${sessionPath(botId, id)}/fork`, { turn_id, title }),
    fetchSessionQueues: (botId, id) => call('GET', `${sessionPath(botId, id)}/queue`),
    executeQuickAction: (botId, action_id) =>
      call('POST', `/bots/${botId}/quick-actions/execute`, { action_id }),
    async fetchMessagesUI(botId, session_id, { limit = 30, beforeMessageId } = {}) {
      const search = query({ session_id, limit, before_message_id: beforeMessageId })
      return (await call<{ items: never[] }>('GET', `/bots/${botId}/messages?${search}`)).items
    },
    locateMessageUI: (botId, session_id, external_message_id) =>
      call('GET', `/bots/${botId}/messages/locate?${query({ session_id, external_message_id })}`),
    // The bots of this world answer with their own model.
    fetchExternalAgentSettings: async () => ({ chat_runtime: 'model' }),
    createSession: noExternalAgents,
    fetchACPAgentOptions: noExternalAgents,
    ensureACPRuntime: noExternalAgents,
    setACPRuntimeModel: noExternalAgents,
    setACPRuntimeMode: noExternalAgents,
    setACPRuntimeReasoning: noExternalAgents,
  }
}

const TABS = ['left', 'right'] as const

/** One window of a person, with two chats side by side, as the workbench keeps them. */
export function openWindow(network: Network, botId: string, workdirId = '') {
  const selection = {
    currentBotId: ref<string | null>(botId),
    sessionId: ref<string | null>(null),
    explicitSelection: ref(false),
    draftIntent: ref(false),
  }
  const errors: string[] = []
  const signOut = new EventTarget()
  const scope = effectScope()
  const chat = scope.run(() => openChat(network, selection, workdirId, errors, signOut))!
  /** What each tab shows, by bot. */
  const shown = new Map<string, string | null>()
  let active: string = TABS[0]

  const botOf = () => selection.currentBotId.value ?? ''
  const targetOf = (viewId: string) => {
    const bot = botOf()
    return { botId: bot, sessionId: shown.get(`${bot}:${viewId}`) ?? null, viewId }
  }

  function show(viewId: string, sessionId: string | null) {
    shown.set(`${botOf()}:${viewId}`, sessionId)
    chat.bindChatView(viewId, targetOf(viewId))
    if (viewId === active) select()
  }

  /** The selection follows the tab that has the focus. */
  function select() {
    const { sessionId } = targetOf(active)
    if (sessionId === selection.sessionId.value) return
    if (sessionId) void chat.selectSession(sessionId)
    else chat.selectDraft({ explicitSelection: true })
  }

  const atOnce = { flush: 'sync' } as const
  scope.run(() => {
    watch(
      selection.currentBotId,
      (bot, previous) => {
        for (const viewId of TABS) {
          if (previous) chat.unbindChatView(viewId, previous)
          if (bot) chat.bindChatView(viewId, targetOf(viewId))
        }
      },
      { ...atOnce, immediate: true },
    )
    watch(chat.loadingChats, (isLoading) => !isLoading && botOf() && select())
    watch(
      chat.draftPromoted,
      (promoted) => {
        const tab = `${promoted?.botId}:${promoted?.viewId}`
        if (promoted && !shown.get(tab)) shown.set(tab, promoted.sessionId)
      },
      atOnce,
    )
    watch(
      chat.deletedSession,
      (deleted) => {
        for (const [tab, sessionId] of shown) if (sessionId === deleted?.id) shown.set(tab, null)
        for (const viewId of TABS) if (botOf()) chat.bindChatView(viewId, targetOf(viewId))
      },
      atOnce,
    )
  })
  chat.focusChatView(active)

  return {
    chat,
    selection,
    network,
    /** The toasts. */
    errors,
    signOut: () => signOut.dispatchEvent(new Event('out')),
    get target() {
      return targetOf(active)
    },
    show: (sessionId: string | null) => show(active, sessionId),
    focusOtherTab() {
      active = TABS.find((viewId) => viewId !== active)!
      chat.focusChatView(active)
      select()
    },
    close: () => scope.stop(),
  }
}

function openChat(
  network: Network,
  selection: ChatSelection,
  workdirId: string,
  errors: string[],
  signOut: EventTarget,
) {
  return createChat({
    selection,
    api: apiOver(network),
    transport: {
      connectWebSocket: (bot, onEvent) =>
        connectWebSocket(bot, onEvent, {
          async addTicket(address) {
            await network.delay()
            if (!network.isServerUp) throw new TypeError('fetch failed')
            return address
          },
          open: () => network.connect(`/bots/${bot}/web/ws`),
        }),
      streamBotSessionsActivityEvents: (bot, signal, onEvent) =>
        network.stream(`/bots/${bot}/sessions/events`, signal, onEvent),
      useRetryingStream,
    },
    unread: { markRead() {}, remove() {} },
    workdirs: { sessionWorkdirIdFor: () => workdirId, workingWorkdirFor: () => undefined },
    onAuthSessionCleared(callback) {
      signOut.addEventListener('out', callback)
      return () => signOut.removeEventListener('out', callback)
    },
    showError: (message) => errors.push(message),
    reportApiError: (_failure, fallback) => errors.push(fallback),
  })
}

export type ChatWindow = ReturnType<typeof openWindow>
