/** The routes that show the chat workspace. */
export const CHAT_ROUTE_NAMES: ReadonlySet<unknown> = new Set(['home', 'bot'])
