/*
 * Runs the chat store without rendering a page, over a simulated network, and keeps two tabs bound
 * to it. Requests leave the store through the api object or the socket, and frames from the server
 * pass the request log before the store sees them. The store and its watchers live in one effect
 * scope, where the watchers keep three things in step: which session a tab shows, what the store
 * has bound to that tab, and the selection. API calls made while the page is not loaded never
 * settle, as in a page that is gone.
 */
import { effectScope, ref, shallowReactive, shallowRef, watch } from 'vue'
import { connectWebSocket } from '@/composables/api/useChat.ws'
import { useRetryingStream } from '@/composables/useRetryingStream'
import type { AuthSessionCleared } from '@/lib/auth-session'
import { createChat } from '@/store/chat/assembly'
import type { ChatSurroundings } from '@/store/chat/assembly'
import type { ChatClientFrame, ChatServerFrame, StoredSelection } from '@/store/chat/types'
import { Device, type Page } from './device'
import type { Network } from './network'

/**
 * Leaves out undefined and null but keeps 0 and empty strings: { cursor: undefined, limit: 50 }
 * becomes limit=50.
 */
const query = (values: Record<string, string | number | undefined | null>) => {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== null)
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
}

const noExternalAgents = () => Promise.reject(new Error('The virtual world has no external agents'))

/** A new promise each time: a shared one would keep all that ever waited for it. */
const never = () => new Promise<never>(() => {})

function apiOver(network: Network, page: Page): ChatSurroundings['api'] {
  // The page is checked at the moment of the call, so this holds back new calls but not those
  // already handed to the network.
  const call = <Body>(method: string, address: string, body?: unknown) =>
    page.isLoaded ? network.request<Body>(method, address, body) : never()
  const sessionPath = (botId: string, sessionId: string) => `/bots/${botId}/sessions/${sessionId}`
  return {
    fetchBots: async () => (await call<{ items: never[] }>('GET', '/bots')).items,
    async fetchSessions(botId, { cursor, workdirId, limit = 50 } = {}) {
      const search = query({ cursor, workdir_id: workdirId, limit })
      // This page is the server's answer and hides the outer one only in here; call still checks
      // the outer page, which it closed over.
      const page = await call<{ items: never[]; next_cursor: string }>(
        'GET',
        `/bots/${botId}/sessions?${search}`,
      )
      // An empty cursor becomes null, so the end of the list has a single form.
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
    createSession: (botId, { botAgentId, runtimeType, type }) =>
      call('POST', `/bots/${botId}/sessions`, { bot_agent_id: botAgentId, runtime_type: runtimeType, type }),
    fetchACPAgentOptions: noExternalAgents,
    ensureACPRuntime: noExternalAgents,
    setACPRuntimeModel: noExternalAgents,
    setACPRuntimeMode: noExternalAgents,
    setACPRuntimeReasoning: noExternalAgents,
  }
}

/** A message, retry, edit or answer that the store has handed to its socket. */
export interface SentRequest {
  /** Whether the page has heard that the server took it. */
  isAccepted: boolean
  text?: string
  /** The chat that the server has named to the page. */
  sessionId?: string
}

/**
 * Entries are keyed by invocation id, or by control id for answers to a question or an approval.
 * They are changed in place and never removed, so whoever holds an entry sees it turn accepted.
 */
function createRequestLog() {
  const requests = new Map<string, SentRequest>()
  // A frame without a current run falls back to an empty id, and an id that is not in the map is
  // ignored.
  function accept(invocationId = '', sessionId?: string) {
    const request = requests.get(invocationId)
    if (request) Object.assign(request, { isAccepted: true, sessionId })
  }
  return {
    requests,
    sent(frame: ChatClientFrame) {
      // Sending the same id again replaces the entry, which then counts as not accepted until the
      // server is heard again.
      if ('invocation_id' in frame) {
        const text = 'text' in frame ? frame.text : undefined
        requests.set(frame.invocation_id, { isAccepted: false, text })
      }
      if (frame.type === 'user_input_response' || frame.type === 'tool_approval_response')
        requests.set(frame.control_id, { isAccepted: false })
    },
    heard(frame: ChatServerFrame) {
      if (frame.type === 'run_accepted') accept(frame.invocation_id, frame.session_id)
      // A run that shows up as the current one must have been taken, so a page that missed
      // run_accepted still learns of it here and from a delta.
      if (frame.type === 'runtime_snapshot')
        accept(frame.snapshot.current_run_view?.invocation_id, frame.session_id)
      if (frame.type === 'runtime_delta')
        accept(frame.delta.current_run_view?.invocation_id, frame.session_id)
    },
  }
}

/** Opens a window with two chats side by side, as the workbench keeps them. */
export function openWindow(
  network: Network,
  botId: string,
  workdirId = '',
  page: Page = new Device().openWindow(),
) {
  const selection = {
    currentBotId: ref<string | null>(botId),
    sessionId: ref<string | null>(null),
  }
  const errors: string[] = []
  const answered: string[] = []
  const signOut = new EventTarget()
  const log = createRequestLog()
  // Collects the effects that are created inside run, so that close can stop them together. The
  // scope is still active at this point, so run does return the chat.
  const scope = effectScope()
  const chat = scope.run(() =>
    openChat({ network, page, selection, workdirId, errors, answered, signOut, log }),
  )!
  /** The session that each tab shows, for each bot. */
  const shown = shallowReactive(new Map<string, string | null>())
  const tabs = shallowRef(['left', 'right'])
  const active = shallowRef('left')
  let closedTabs = 0

  const botOf = () => selection.currentBotId.value ?? ''
  // The key holds the bot and the tab, so a tab remembers a session for each bot and gets it back
  // when the bot returns. A tab without an entry yields null, which stands for a draft.
  const targetOf = (viewId: string) => {
    const bot = botOf()
    return { botId: bot, sessionId: shown.get(`${bot}:${viewId}`) ?? null, viewId }
  }

  // The map is written first because targetOf reads the new session from it. A tab in the
  // background is bound too, but leaves the selection alone.
  function show(viewId: string, sessionId: string | null) {
    shown.set(`${botOf()}:${viewId}`, sessionId)
    chat.bindChatView(viewId, targetOf(viewId))
    if (viewId === active.value) select()
  }

  /** The selection follows the tab that has the focus. */
  function select() {
    const { sessionId } = targetOf(active.value)
    // Selecting the current session again would be needless work, and this is reached on every
    // focus change and after each load.
    if (sessionId === selection.sessionId.value) return
    if (sessionId) void chat.selectSession(sessionId)
    else chat.selectDraft()
  }

  // Runs a watcher within the assignment that triggers it, so the bindings are right before the
  // next statement, not one tick later.
  const atOnce = { flush: 'sync' } as const
  scope.run(() => {
    // The immediate first run has no previous bot and just binds both tabs. On a later change each
    // tab is released under the old bot before it is bound under the new one, which targetOf
    // already reads.
    watch(
      selection.currentBotId,
      (bot, previous) => {
        for (const viewId of tabs.value) {
          if (previous) chat.unbindChatView(viewId, previous)
          if (bot) chat.bindChatView(viewId, targetOf(viewId))
        }
      },
      { ...atOnce, immediate: true },
    )
    // Applies the active tab's session when the list has loaded. It keeps Vue's default flush, so
    // it does not run in the middle of the store's own assignment.
    watch(chat.loadingChats, (isLoading) => !isLoading && botOf() && select())
    watch(
      chat.draftPromoted,
      (promoted) => {
        const tab = `${promoted?.botId}:${promoted?.viewId}`
        // The tab is looked up under the bot of the promoted draft, not the current one. A tab
        // that has meanwhile moved on to another session keeps it.
        if (promoted && !shown.get(tab)) shown.set(tab, promoted.sessionId)
      },
      atOnce,
    )
    watch(
      chat.deletedSession,
      (deleted) => {
        // Goes through the tabs of all bots, not just the current one. With nothing deleted the
        // comparison is with undefined, which no entry holds. Setting an existing key adds no
        // entry, so the loop ends.
        for (const [tab, sessionId] of shown) if (sessionId === deleted?.id) shown.set(tab, null)
        for (const viewId of tabs.value) if (botOf()) chat.bindChatView(viewId, targetOf(viewId))
      },
      atOnce,
    )
  })
  chat.focusChatView(active.value)

  return {
    chat,
    selection,
    network,
    /** The toasts. */
    errors,
    /** The sessions that were reported as waiting for no answer. */
    answered,
    signOut: (reason: AuthSessionCleared['reason'] = 'logout') =>
      signOut.dispatchEvent(new CustomEvent('out', { detail: { reason } })),
    // A getter, because the active tab and the bot change; a plain property would keep the target
    // from the moment of opening.
    get target() {
      return targetOf(active.value)
    },
    targetOf,
    tabs,
    scope,
    page,
    requests: log.requests,
    show: (sessionId: string | null) => show(active.value, sessionId),
    focusOtherTab() {
      // There is always another tab to find: closeTab swaps an id for a new one and never shortens
      // the list.
      active.value = tabs.value.find((viewId) => viewId !== active.value)!
      chat.focusChatView(active.value)
      select()
    },
    /** Closes the active tab. A new chat under another tab id takes its place. */
    closeTab() {
      const closed = active.value
      // Counts up and is never reset, so the ids run tab-1, tab-2 and so on. An id that was used
      // before would bring back its old session from the map.
      closedTabs += 1
      // The old tab is released while its id is still at hand. The new id must be active before
      // show runs, since show selects only for the active tab, and so moves the selection to a
      // draft.
      chat.unbindChatView(closed, botOf())
      active.value = `tab-${closedTabs}`
      tabs.value = tabs.value.map((viewId) => (viewId === closed ? active.value : viewId))
      chat.focusChatView(active.value)
      show(active.value, null)
    },
    /** Closes the window at once: nothing in the page can still act. */
    close() {
      page.unload()
      scope.stop()
    },
  }
}

interface ChatOptions {
  network: Network
  page: Page
  selection: StoredSelection
  workdirId: string
  errors: string[]
  answered: string[]
  signOut: EventTarget
  log: ReturnType<typeof createRequestLog>
}

function connectOver({ network, page, log }: ChatOptions): ChatSurroundings['transport']['connectWebSocket'] {
  return (bot, onEvent) => {
    const receive = (frame: ChatServerFrame) => {
      // The log hears a frame before the store does, so code that reacts to the store already
      // finds the request accepted.
      log.heard(frame)
      onEvent(frame)
    }
    const handle = connectWebSocket(bot, receive, {
      async addTicket(address) {
        await (page.isLoaded ? network.connection()() : never())
        // Checked after the wait, so a server that went down meanwhile counts as down. The error
        // has the form in which Node's fetch reports a failed connection.
        if (!network.isServerUp) throw new TypeError('fetch failed')
        return address
      },
      open: () => network.connect(`/bots/${bot}/web/ws`),
    })
    // Taken before the property is replaced; the wrapper would otherwise call itself without end.
    const { send } = handle
    handle.send = (frame) => {
      // Logged before it is sent, so that even an immediate reply finds its entry.
      log.sent(frame)
      send(frame)
    }
    return handle
  }
}

function openChat(options: ChatOptions) {
  const { network, page, selection, workdirId, errors, answered, signOut } = options
  return createChat({
    selection,
    api: apiOver(network, page),
    transport: {
      connectWebSocket: connectOver(options),
      streamBotSessionsActivityEvents: (bot, signal, onEvent) =>
        network.stream(`/bots/${bot}/sessions/events`, signal, onEvent),
      useRetryingStream,
    },
    device: page.device,
    unread: { markRead() {}, markAnswered: (id) => void answered.push(id), remove() {}, takeTitles() {} },
    workdirs: { sessionWorkdirIdFor: () => workdirId, workingWorkdirFor: () => undefined },
    // Hands over the event's detail, which signOut fills with the reason. The returned function
    // removes this same listener and leaves others in place.
    onAuthSessionCleared(callback) {
      const listener = (event: Event) => callback((event as CustomEvent<AuthSessionCleared>).detail)
      signOut.addEventListener('out', listener)
      return () => signOut.removeEventListener('out', listener)
    },
    showError: (message) => errors.push(message),
    // Records the fallback text and drops the failure itself, so both kinds of error share one
    // list of strings in the order they came.
    reportApiError: (_failure, fallback) => errors.push(fallback),
  })
}

export type ChatWindow = ReturnType<typeof openWindow>
