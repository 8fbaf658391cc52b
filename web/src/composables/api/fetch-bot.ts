import { getBotsById } from '@tavro/sdk'
import { apiErrorStatus, withErrorResponse } from '@/lib/api-error'
import type { BotRecord } from '@/store/chat/types'

/** The bot with that id or name, or null when there is none. */
export async function fetchBot(idOrName: string): Promise<BotRecord | null> {
  const { data, error, response } = await getBotsById({ path: { id: idOrName } })
  if (error === undefined) return data ?? null
  const status = response?.status ?? apiErrorStatus(error)
  if (status === 404) return null
  throw withErrorResponse(error, response)
}
