/** Reaches a desktop through the runtime gateway: a one-time session, and a socket that carries its token. */
import type { RuntimeDisplaySession } from '@tavro/sdk'
import { getApiBase, getCurrentTeamId, reportingFetch } from '@/lib/api-client'
import { withErrorResponse } from '@/lib/api-error'
import { apiErrorFromResponse } from '@/lib/api-error-text'
import { asRecord, asText } from '@/utils/records'

const TOKEN_SUBPROTOCOL_PREFIX = 'tavro-runtime-token.'
const RUNTIME_GATEWAY_DISPLAY_PREFIX = '/api/runtime-gateway/v1/display/'

export async function defaultFetchDisplaySession(
  botId: string,
  signal: AbortSignal,
): Promise<RuntimeDisplaySession> {
  const teamId = getCurrentTeamId()
  const url = `${getApiBase()}/bots/${encodeURIComponent(botId)}/container/display/runtime-session`
  const headers = { 'Content-Type': 'application/json', ...(teamId && { 'X-Team-ID': teamId }) }
  const response = await reportingFetch(url, { method: 'POST', headers, credentials: 'include', signal })
  if (!response.ok) {
    throw await apiErrorFromResponse(response, `runtime display session request failed: ${response.status}`)
  }
  const body = asRecord(await response.json())
  const session = { session_id: asText(body.session_id), token: asText(body.token) }
  if (session.session_id && session.token) return session
  throw withErrorResponse(new Error('runtime display session response missing session_id/token'), response)
}

/** With a ticket the team id is left out: the ticket names the team. */
export function runtimeGatewayWsUrl(
  sessionId: string,
  origin: string,
  { teamId = '', wsTicket = '' } = {},
): string {
  const url = new URL(RUNTIME_GATEWAY_DISPLAY_PREFIX + encodeURIComponent(sessionId), origin)
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:'
  if (wsTicket) url.searchParams.set('ticket', wsTicket)
  else if (teamId) url.searchParams.set('team_id', teamId)
  return url.href
}

function base64UrlEncode(input: string): string {
  const base64 = btoa(String.fromCodePoint(...new TextEncoder().encode(input)))
  return base64.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
}

/** The token travels as a subprotocol, since a page can set no other header on a WebSocket. */
export const buildTokenSubprotocol = (rawToken: string) =>
  TOKEN_SUBPROTOCOL_PREFIX + base64UrlEncode(rawToken)
