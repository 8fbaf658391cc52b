import { getBotsById } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { apiErrorStatus, withErrorResponse } from '@/lib/api-error'
import { useQuery } from '@/lib/query'
import type { BotRecord } from '@/store/chat/types'

/** The ids of bots that were renamed here, by their former names: this window's history still leads there. */
const formerNames = new Map<string, string>()
export const noteFormerName = (botId: string, name: string) => void formerNames.set(name, botId)
export const isFormerName = (botId: string, name: string) => formerNames.get(name) === botId

/** The bot with that id or name, or null when there is none. */
export async function fetchBot(idOrName: string): Promise<BotRecord | null> {
  const { data, error, response } = await getBotsById({ path: { id: idOrName } })
  if (error === undefined) return data ?? null
  const status = response?.status ?? apiErrorStatus(error)
  if (status === 404) {
    const renamedId = formerNames.get(idOrName)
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
