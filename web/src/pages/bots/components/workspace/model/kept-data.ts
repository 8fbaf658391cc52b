/** Remembers, also over a reload, for which bots a deleted workspace left its data to the next one. */
import { keepValue, readKeptValue } from '@/utils/kept-values'

const nameOf = (botId: string) => `workspace-data:${botId}`

export const hasKeptData = (botId: string) => readKeptValue(nameOf(botId)) === true
export const noteKeptData = (botId: string, isKept: boolean) => keepValue(nameOf(botId), isKept || undefined)
