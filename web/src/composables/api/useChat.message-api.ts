import { notBuiltYet } from '@/store/chat/not-built-yet'
import type { FetchMessages, LocateMessage } from '@/store/chat/transcript'

export const fetchMessagesUI: FetchMessages = (...args) => notBuiltYet('fetchMessagesUI', ...args)
export const locateMessageUI: LocateMessage = (...args) => notBuiltYet('locateMessageUI', ...args)
