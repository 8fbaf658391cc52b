/** Bots whose workspace was deleted but not its data. The next workspace takes them back, after a reload too. */
import { keepValue, readKeptValue } from '@/utils/kept-values'

const nameOf = (botId: string) => `workspace-data:${botId}`

export const hasKeptData = (botId: string) => readKeptValue(nameOf(botId)) === true
export const noteKeptData = (botId: string, isKept: boolean) => keepValue(nameOf(botId), isKept || undefined)
