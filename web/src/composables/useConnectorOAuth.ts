/** The steps of authorizing a connector on its service's own page, which every view of apps shares. */
import {
  type AppConnectorRef,
  type ConnectorCatalogEntry,
  getBotsByBotIdConnectorsByConnectionId,
  postBotsByBotIdConnectorsByConnectionIdReauth,
} from '@tavro/sdk'
import { apiErrorCorrelation, isApiErrorCode } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { canOpenDesktopExternalUrl, openDesktopExternalUrl, safeHttpUrl } from '@/lib/external-url'
import type { Translate } from '@/utils/translate'

export type OAuthPopup = Window | undefined

/**
 * Compared only after an answer has come, so a wait can outlast it by one pause and one slow
 * request.
 */
const oauthTimeoutMs = 120_000
const POLL_MS = 2000
const POLL_TIMEOUT_MS = 30_000
const oauthCancelledCode = 'oauth_cancelled'
const CLIENT_NOT_CONFIGURED = 'connector.oauth_client_not_configured'
const ERROR_KEYS = new Map([
  ['oauth_popup_blocked', 'connectors.oauthPopupBlocked'],
  ['oauth_failed', 'connectors.oauthFailed'],
])

/**
 * The message is a code that the functions below compare, not a text for the user. What can be
 * correlated from the cause is copied onto the error.
 */
export const oauthFailure = (cause?: unknown) =>
  Object.assign(new Error('oauth_failed'), apiErrorCorrelation(cause))

export const isConnectorOAuthCancelled = (error: unknown) =>
  error instanceof Error && error.message === oauthCancelledCode

/**
 * A cancelled wait has no key here, so callers that want to stay silent about it must ask
 * isConnectorOAuthCancelled first.
 */
export const connectorOAuthErrorKey = (error: unknown) =>
  error instanceof Error ? ERROR_KEYS.get(error.message) : undefined

/** Call inside the user's click: a browser refuses a window that is opened after a request. The shell needs none. */
export function prepareConnectorOAuthPopup(loadingMessage: string): OAuthPopup {
  // Undefined also stands for a blocked window. openConnectorOAuthURL tells the two apart by
  // asking for the shell again.
  if (canOpenDesktopExternalUrl()) return undefined
  // The fixed name makes a second attempt reuse a window that is still open.
  const popup = window.open('', 'linkwell-oauth', 'width=600,height=700')
  if (!popup) return undefined
  try {
    const { document } = popup
    const message = document.createElement('p')
    message.textContent = loadingMessage
    document.title = 'Linkwell'
    document.documentElement.style.colorScheme = 'light dark'
    document.body.style.cssText =
      'margin: 0; height: 100vh; display: grid; place-items: center; font-family: system-ui'
    document.body.replaceChildren(message)
  } catch {
    // The window is reused and still shows a service's page. It can be sent to another address all the same.
  }
  return popup
}

/**
 * Sends the prepared window, or the shell's external browser, to the service's page. An address
 * that safeHttpUrl refuses closes the window and fails as oauth_failed, before anything is opened.
 */
export async function openConnectorOAuthURL(url: string, popup: OAuthPopup): Promise<void> {
  const address = safeHttpUrl(url)
  if (!address) {
    popup?.close()
    throw oauthFailure()
  }
  if (canOpenDesktopExternalUrl()) return openDesktopExternalUrl(address)
  if (!popup || popup.closed) throw new Error('oauth_popup_blocked')
  popup.location.href = address
}

/** Resolves when the connection is active. Closes the window whatever the outcome. */
export function waitForConnectorOAuth(
  botId: string,
  connectionId: string,
  popup: OAuthPopup,
  signal?: AbortSignal,
): Promise<void> {
  // Three things can settle this: an answer, the time limit or the signal. All go through end,
  // which stops the timer and the listener, so that none of them acts a second time.
  return new Promise((resolve, reject) => {
    const startedAt = Date.now()
    let timer: ReturnType<typeof setTimeout> | undefined
    // Clearing the timer can't stop a request that is already under way. Its answer arrives after
    // a cancel and is dropped by this flag.
    let hasEnded = false
    const cancel = () => end(new Error(oauthCancelledCode))

    function end(failure?: Error) {
      hasEnded = true
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      popup?.close()
      if (failure) reject(failure)
      else resolve()
    }

    async function poll() {
      // Read before the request: a page that closes itself after the grant may be faster than the answer.
      const wasClosed = popup?.closed
      // A request that rejects, for instance by its own timeout, becomes an answer without data.
      // The wait then goes on to the next poll instead of breaking off.
      const { data, error } = await getBotsByBotIdConnectorsByConnectionId({
        path: { bot_id: botId, connection_id: connectionId },
        signal: AbortSignal.timeout(POLL_TIMEOUT_MS),
      }).catch((failure: unknown) => ({ data: undefined, error: failure }))
      if (hasEnded) return
      // The grant is checked before the closed window, so a page that closed itself after success
      // still counts as connected. With any other status, a window that was closed before the
      // request ends the wait.
      if (data?.status === 'active') end()
      else if (data?.status === 'reauth_required' || data?.status === 'authorization_failed')
        end(oauthFailure(data))
      else if (wasClosed || Date.now() - startedAt > oauthTimeoutMs) end(oauthFailure(error))
      else timer = setTimeout(poll, POLL_MS)
    }

    // A signal that was aborted earlier fires no more events, so it has to be checked by hand. No
    // request is sent then, but the window still closes.
    if (signal?.aborted) return cancel()
    signal?.addEventListener('abort', cancel)
    void poll()
  })
}

/**
 * Rejects with the API's error if the new authorization can't be started, otherwise with one of
 * the codes above. It passes no signal, so the wait ends by an answer, a closed window or the time
 * limit.
 */
export async function reauthorizeConnector(botId: string, connectionId: string, popup: OAuthPopup) {
  const path = { bot_id: botId, connection_id: connectionId }
  const { data } = await postBotsByBotIdConnectorsByConnectionIdReauth({ path, throwOnError: true })
  await openConnectorOAuthURL(data.authorization_url ?? '', popup)
  await waitForConnectorOAuth(botId, connectionId, popup)
}

export function connectorErrorMessage(
  error: unknown,
  translate: Translate,
  { role, connector, fallback }: { role: string; connector: string; fallback: string },
): string {
  // The codes of this flow come first, then API errors with their own text or the fallback. Only a
  // missing OAuth client depends on the role: any role but admin gets the member's text.
  const key = connectorOAuthErrorKey(error)
  if (key) return translate(key, {})
  if (!isApiErrorCode(error, CLIENT_NOT_CONFIGURED)) return resolveApiErrorMessage(error, fallback)
  return translate(`connectors.oauthAppNotConfigured.${role === 'admin' ? 'admin' : 'member'}`, { connector })
}

/** The instructions for a missing OAuth client are long, so their toast stays. */
export function reauthorizeFailureNotice(
  error: unknown,
  translate: Translate,
  role: string,
  { type = '' }: AppConnectorRef,
  catalog: ReadonlyMap<string, ConnectorCatalogEntry>,
) {
  // An entry with an empty name falls back to the type as well.
  const connector = catalog.get(type)?.name || type
  return {
    message: connectorErrorMessage(error, translate, {
      role,
      connector,
      fallback: translate('connectors.oauthFailed', {}),
    }),
    duration: isApiErrorCode(error, CLIENT_NOT_CONFIGURED) ? Infinity : undefined,
  }
}
