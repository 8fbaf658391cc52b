import { getBotsNameAvailability } from '@tavro/sdk'
import { ref, watch } from 'vue'

const CHECK_DELAY_MS = 400

export interface NameCheckOptions {
  botId: string
  typed: () => string
  saved: () => string
  onAvailable: () => void
}

/** Whether a bot may take the name that is being typed: "idle", "checking", "available", or the server's reason. */
export function useNameCheck({ botId, typed, saved, onAvailable }: NameCheckOptions) {
  const status = ref('idle')

  async function checkNameAvailability(name: string, signal: AbortSignal) {
    const { data } = await getBotsNameAvailability({ query: { name, exclude_bot_id: botId }, signal })
    if (signal.aborted) return
    if (!data) status.value = 'idle'
    else status.value = data.available ? 'available' : data.reason || 'taken'
    if (data?.available) onAvailable()
  }

  watch(
    [typed, saved],
    (_next, _former, onCleanup) => {
      const name = typed().trim()
      status.value = name && name !== saved() ? 'checking' : 'idle'
      if (status.value === 'idle') return
      const check = new AbortController()
      const timer = setTimeout(checkNameAvailability, CHECK_DELAY_MS, name, check.signal)
      onCleanup(() => {
        clearTimeout(timer)
        check.abort()
      })
    },
    // The autosave must never find the "available" of one name beside another.
    { flush: 'sync' },
  )

  return status
}
