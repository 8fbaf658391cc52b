import { getBotsById } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { apiErrorStatus, withErrorResponse } from '@/lib/api-error'
import { useQuery } from '@/lib/query'
import type { BotRecord } from '@/store/chat/types'
import { keepValue, readKeptValue } from '@/utils/kept-values'
import { asText } from '@/utils/records'

/** The names by which bots were known here: after a rename, the history and other windows still lead to the former. */
const nameKey = (name: string) => `bot-former-name:${name}`
export function noteBotName(botId: string, name: string) {
  if (name !== botId && readKeptValue(nameKey(name)) !== botId) keepValue(nameKey(name), botId)
}

/** The bot with that id or name, or null when there is none. */
export async function fetchBot(idOrName: string): Promise<BotRecord | null> {
  const { data, error, response } = await getBotsById({ path: { id: idOrName } })
  if (error === undefined) {
    if (data?.name === idOrName) noteBotName(data.id, idOrName)
    return data ?? null
  }
  const status = response?.status ?? apiErrorStatus(error)
  if (status === 404) {
    const renamedId = asText(readKeptValue(nameKey(idOrName)))
    return renamedId ? fetchBot(renamedId) : null
  }
  throw withErrorResponse(error, response)
}

/** A bot has one cache entry under its id and another under its name. */
export const botQueryKey = (idOrName: string) => ['bot', idOrName]

export const useBotQuery = (idOrName: MaybeRefOrGetter<string | null | undefined>) =>
  useQuery(() => {
    const key = toValue(idOrName) ?? ''
    return { key: botQueryKey(key), enabled: key !== '', query: () => fetchBot(key) }
  })
