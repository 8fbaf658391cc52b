import { reactive } from 'vue'

/** The names of bots whose pages are or were open, by the text that stands for them in an address. */
const names = reactive(new Map<string, string>())

export const getBotBreadcrumbName = (botName: string) => names.get(botName) ?? ''

export function setBotBreadcrumbName(botName: string, displayName: string) {
  names.set(botName, displayName)
}
