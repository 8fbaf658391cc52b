import { getBotsNameAvailability } from '@tavro/sdk'

/** "available", or the server's reason against the name; "idle" when no verdict came. */
export async function fetchBotNameStatus(
  query: { name: string; exclude_bot_id?: string },
  signal?: AbortSignal,
): Promise<string> {
  try {
    const { data } = await getBotsNameAvailability({ query, signal, throwOnError: true })
    return data.available ? 'available' : data.reason || 'taken'
  } catch {
    // Without a verdict the name is not saved; the next change asks again.
    return 'idle'
  }
}
