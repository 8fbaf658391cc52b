/** One-time sessions of the runtime gateway, and the desktop behind each. */
import { randomBytes, randomUUID } from 'node:crypto'
import { connect } from 'node:net'
import { pipeline } from 'node:stream'
import type { RuntimeDisplaySession } from '@tavro/sdk'
import { createWebSocketStream, type WebSocket } from 'ws'
import type { Call } from '../core/call'
import { liveSlice, type State } from '../core/state'
import { closeQuietly } from './headless-browser'
import { openPageDesktop, type PageDesktop } from './page-desktop'
import { serveRfb } from './rfb-server'
import { createSharedResource } from './shared-resource'

export const GATEWAY_PATH = '/api/runtime-gateway/v1/display/'

const TOKEN_LIFETIME_MS = 60_000
/** A desktop stays open this long without a viewer, so that a broken connection finds the same windows. */
const DESKTOP_LINGER_MS = 3000
const CLOSE_POLICY_VIOLATION = 1008

/**
 * A WebSocket subprotocol may not contain the slash or equals sign of ordinary base64, so the
 * token travels as base64url.
 */
export const tokenSubprotocol = (token: string) =>
  `tavro-runtime-token.${Buffer.from(token).toString('base64url')}`

/**
 * An entry leaves at its first successful use or when its lifetime ends, whichever comes first.
 */
const unusedSessions = liveSlice(() => new Map<string, { botId: string; userId: string; token: string }>())
const desktops = liveSlice(() => new Map<string, ReturnType<typeof createSharedResource<PageDesktop>>>())

/**
 * Viewers of one bot share one page. The close handler removes the entry only while it still holds
 * this very resource, so the late close of an old page cannot drop its successor.
 */
export function sharedDesktop(state: State, botId: string) {
  const all = desktops(state)
  const known = all.get(botId)
  if (known) return known
  const shared = createSharedResource(open, ({ page }) => closeQuietly(page), DESKTOP_LINGER_MS)
  async function open(): Promise<PageDesktop> {
    const desktop = await openPageDesktop(state, botId)
    // After a crash or a restart, the next viewer gets a new desktop.
    desktop.page.once('close', () => all.get(botId) === shared && all.delete(botId))
    return desktop
  }
  // Stored without any await before it, so a second caller finds this entry even while the desktop
  // is still opening.
  all.set(botId, shared)
  return shared
}

export function mintGatewaySession({ state, bot, user }: Call): RuntimeDisplaySession {
  const session = { session_id: randomUUID(), token: randomBytes(24).toString('base64') }
  const unused = unusedSessions(state)
  unused.set(session.session_id, { botId: bot.id, userId: user.id, token: session.token })
  state.after(TOKEN_LIFETIME_MS, () => unused.delete(session.session_id))
  return session
}

export async function serveGateway({ state, userId }: Call, sessionId: string, socket: WebSocket) {
  // An unknown, expired or used session, another user and a wrong token all end in the same close
  // code.
  const session = unusedSessions(state).get(sessionId)
  if (!session || session.userId !== userId || socket.protocol !== tokenSubprotocol(session.token))
    return socket.close(CLOSE_POLICY_VIOLATION)
  // Removed before the first await, so a second connection with the same id is refused while the
  // desktop is still opening.
  unusedSessions(state).delete(sessionId)

  const line = createWebSocketStream(socket)
  // Writing to a closed socket fails; reading notices the end as well.
  line.on('error', () => socket.terminate())
  // With this variable set, bytes just pass between the viewer and that VNC server, and no page
  // desktop is leased.
  const vncSocket = process.env.TAVRO_DEV_VNC
  if (vncSocket) {
    pipeline(line, connect(vncSocket), line, (error) => {
      if (error?.syscall === 'connect') state.log(`[desktop] no VNC server at ${vncSocket}`)
    })
    return
  }
  const { resource: desktop, release } = await sharedDesktop(state, session.botId).lease()
  const cut = () => socket.terminate()
  desktop.page.once('close', cut)
  await serveRfb(line, desktop)
  // The page can outlive this viewer, and would otherwise gather one listener for each connection.
  desktop.page.off('close', cut)
  release()
}
