/** The server's session behind a browser pane: made for an address, renewed while it lives, deleted when it is left. */
import {
  deleteBotsByBotIdContainerBrowserSessionsBySessionId as deleteBrowserSession,
  postBotsByBotIdContainerBrowserSessions as createBrowserSession,
  postBotsByBotIdContainerBrowserSessionsBySessionIdKeepalive as renewBrowserSession,
} from '@tavro/sdk'
import { clamp } from '@vueuse/core'
import { onScopeDispose, ref } from 'vue'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { renderI18nMessage } from '@/i18n/catalogs'
import { getCurrentTeamId } from '@/lib/api-client'
import { apiErrorStatus, withErrorResponse } from '@/lib/api-error'
import { expiryByOwnClock } from '@/lib/expiry'
import { safeHttpUrl } from '@/lib/external-url'
import { parseBrowserAddress } from '@/utils/browser-address'
import { createGeneration, type IsCurrent } from '@/utils/generation'

const keepaliveSkewMs = 60_000
const minKeepaliveDelayMs = 5000
/** A timer with a longer delay fires at once. */
const maxTimerDelayMs = 2 ** 31 - 1

/** The frame runs scripts with the rights of its origin, and a "javascript:" address would have the page's. */
const launchUrlOf = (url: string | undefined) =>
  url && URL.canParse(url, location.href) ? safeHttpUrl(new URL(url, location.href).href) : undefined

/** `onStarted` gets the address of each new session, in its display form and as it was entered. */
export function useBrowserSession(botId: string, onStarted: (display: string, entered: string) => void) {
  const status = ref<'idle' | 'connecting' | 'connected' | 'expired' | 'error'>('idle')
  const failure = useApiErrorState()
  const frameSrc = ref('')
  /** Raised to load the launch address again. */
  const iframeKey = ref(0)

  const requests = createGeneration()
  // Kept, since the session has to be deleted in its own team, also when the pane ends because the team changes.
  const teamId = getCurrentTeamId()
  const team = teamId ? { query: { team_id: teamId }, headers: { 'X-Team-ID': teamId } } : {}
  const addressOf = (id: string) => ({ ...team, path: { bot_id: botId, session_id: id } })
  let sessionId = ''
  let keepaliveTimer: ReturnType<typeof setTimeout> | undefined

  function deleteSession(id: string | undefined) {
    // A session that could not be deleted expires by itself.
    if (id) deleteBrowserSession(addressOf(id)).catch(() => {})
  }

  function leaveSession() {
    clearTimeout(keepaliveTimer)
    deleteSession(sessionId)
    sessionId = ''
  }

  function fail(error: unknown) {
    clearTimeout(keepaliveTimer)
    status.value = 'error'
    failure.setError(error, () => renderI18nMessage('chat.browser.status.error'))
    frameSrc.value = ''
  }

  function markExpired() {
    status.value = 'expired'
    failure.message.value = () => renderI18nMessage('chat.browser.status.expired')
    frameSrc.value = ''
    sessionId = ''
  }

  function scheduleKeepalive(expiresAt: number) {
    clearTimeout(keepaliveTimer)
    if (Number.isNaN(expiresAt)) return
    const delay = clamp(expiresAt - Date.now() - keepaliveSkewMs, minKeepaliveDelayMs, maxTimerDelayMs)
    keepaliveTimer = setTimeout(keepaliveSession, delay)
  }

  async function keepaliveSession() {
    const id = sessionId
    if (!id || status.value !== 'connected') return
    try {
      const { data, response } = await renewBrowserSession({ ...addressOf(id), throwOnError: true })
      if (id === sessionId) scheduleKeepalive(expiryByOwnClock(data, response))
    } catch (error) {
      if (id !== sessionId) return
      const refusal = apiErrorStatus(error)
      if (refusal === 404) markExpired()
      else if (refusal === 401 || refusal === 403) fail(error)
      else scheduleKeepalive(Date.now())
    }
  }

  async function createSession(address: string, isCurrent: IsCurrent) {
    const { port, path, display } = parseBrowserAddress(address)
    status.value = 'connecting'
    failure.message.value = ''
    frameSrc.value = ''
    leaveSession()

    const request = { ...team, path: { bot_id: botId }, body: { port, path } }
    const { data, response } = await createBrowserSession({ ...request, throwOnError: true })
    const url = launchUrlOf(data.url)
    if (!isCurrent() || !data.id || !url) {
      deleteSession(data.id)
      throw withErrorResponse(new Error('unusable browser session'), response)
    }
    sessionId = data.id
    frameSrc.value = url
    iframeKey.value += 1
    status.value = 'connected'
    scheduleKeepalive(expiryByOwnClock(data, response))
    onStarted(display, address)
  }

  async function navigate(address: string) {
    if (!botId) return
    const isCurrent = requests.supersede()
    try {
      await createSession(address, isCurrent)
    } catch (error) {
      if (isCurrent()) fail(error)
    }
  }

  /** Loads the page of the session again; without one, starts a session for the address. */
  async function refresh(address: string) {
    if (frameSrc.value) iframeKey.value += 1
    else await navigate(address)
  }

  onScopeDispose(() => {
    requests.advance()
    leaveSession()
  })

  return { status, statusMessage: failure.error, frameSrc, iframeKey, navigate, refresh, fail }
}
