import { ref, watch } from 'vue'
import { fetchBotNameStatus } from '@/composables/api/bot-name-status'
import { getCurrentTeamId } from '@/lib/api-client'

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
  const teamId = getCurrentTeamId()
  /** Only a newer name ends a check: one that was typed just before the page is left is still saved. */
  let check: AbortController | undefined

  async function checkNameAvailability(name: string, signal: AbortSignal) {
    const isOutdated = () => signal.aborted || teamId !== getCurrentTeamId()
    if (isOutdated()) return
    const verdict = await fetchBotNameStatus({ name, exclude_bot_id: botId }, signal)
    if (isOutdated()) return
    status.value = verdict
    if (verdict === 'available') onAvailable()
  }

  watch(
    [typed, saved],
    () => {
      check?.abort()
      const name = typed().trim()
      status.value = name && name !== saved() ? 'checking' : 'idle'
      if (status.value === 'idle') return
      check = new AbortController()
      setTimeout(checkNameAvailability, CHECK_DELAY_MS, name, check.signal)
    },
    // The autosave must never find the "available" of one name beside another.
    { flush: 'sync' },
  )

  return status
}
