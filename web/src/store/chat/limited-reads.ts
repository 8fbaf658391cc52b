import type * as chatApi from '@/composables/api/useChat.chat-api'
import type * as messageApi from '@/composables/api/useChat.message-api'
import { withTimeLimit } from '@/utils/time-limit'
import type { ExternalAgentApi } from './external-agent-controller'

export type ChatApi = Pick<
  typeof chatApi,
  | 'fetchBots'
  | 'fetchSessions'
  | 'fetchSession'
  | 'deleteSession'
  | 'updateSessionTitle'
  | 'forkSessionFromTurn'
  | 'executeQuickAction'
  | 'fetchSessionQueues'
> &
  Pick<typeof messageApi, 'fetchMessagesUI' | 'locateMessageUI'> &
  ExternalAgentApi

/** Long enough for a slow server; ends the wait for one that never answers. */
const READ_LIMIT_MS = 20_000

const limited =
  <Args extends unknown[], Result>(read: (...args: Args) => Promise<Result>) =>
  (...args: Args) =>
    withTimeLimit(READ_LIMIT_MS, () => read(...args))

/** The reads that a chat waits for, each with a time limit. */
export const withLimitedReads = <Api extends ChatApi>(api: Api): Api => ({
  ...api,
  fetchBots: limited(api.fetchBots),
  fetchSessions: limited(api.fetchSessions),
  fetchSession: limited(api.fetchSession),
  fetchSessionQueues: limited(api.fetchSessionQueues),
  // These two write, but a first message waits for `createSession`, and a stopped one returns after `deleteSession`.
  createSession: limited(api.createSession),
  deleteSession: limited(api.deleteSession),
  locateMessageUI: limited(api.locateMessageUI),
  fetchMessagesUI: ((botId, sessionId, options) =>
    withTimeLimit(READ_LIMIT_MS, (signal) =>
      api.fetchMessagesUI(botId, sessionId, { ...options, signal }),
    )) satisfies ChatApi['fetchMessagesUI'],
})
