/*
 * Wires the chat store together. It gathers the selection, the API calls, the live connections,
 * the neighbouring stores and the error toasts into one object and hands that to `createChat`,
 * whose result becomes the store. The chat's own behaviour lives behind that call.
 */
import { useQueryCache } from '@pinia/colada'
import { defineStore, storeToRefs } from 'pinia'
import { toast } from '@tavro/ui'
import { fetchBotsForAll } from '@/composables/api/useBots'
import * as chatApi from '@/composables/api/useChat.chat-api'
import * as messageApi from '@/composables/api/useChat.message-api'
import { connectWebSocket } from '@/composables/api/useChat.ws'
import { useRetryingStream } from '@/composables/useRetryingStream'
import { apiErrorToastOptions, toastApiError } from '@/lib/api-error-toast'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { useChatSelectionStore } from './chat-selection'
import { createChat } from './chat/assembly'
import { browserInputDevice } from './chat/send/unsent-inputs'
import { useUnreadStore } from './unread'
import { useWorkdirsStore } from './workdirs'

/** The chat store: sessions, transcripts, sends and runs of the bot that the window is with. */
export const useChatStore = defineStore('chat', () => {
  // Fetched once during setup, so `fetchBots` can use it whenever it is called later.
  const queries = useQueryCache()
  // `storeToRefs` passes refs, so a write to one changes the selection store itself. In `api`, a
  // later spread wins over an equal name before it, and `fetchBots` wins over both.
  return createChat({
    selection: storeToRefs(useChatSelectionStore()),
    api: { ...chatApi, ...messageApi, fetchBots: () => fetchBotsForAll(queries) },
    transport: {
      connectWebSocket,
      streamBotSessionsActivityEvents: chatApi.streamBotSessionsActivityEvents,
      useRetryingStream,
    },
    device: browserInputDevice,
    unread: useUnreadStore(),
    workdirs: useWorkdirsStore(),
    onAuthSessionCleared,
    showError: (message, failure) => void toast.error(message, apiErrorToastOptions(failure)),
    reportApiError: (failure, fallback) => void toastApiError(failure, fallback),
  })
})
