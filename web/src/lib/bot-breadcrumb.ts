import { reactive } from 'vue'

/** The names of bots whose pages are or were open, by the text that stands for them in an address. */
const names = reactive(new Map<string, string>())

export const getBotBreadcrumbName = (identifier: string) => names.get(identifier.trim()) ?? ''

export function registerBotBreadcrumbName(identifier: string, name: string) {
  if (identifier.trim() && name.trim()) names.set(identifier.trim(), name.trim())
}
