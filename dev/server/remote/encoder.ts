/** WebRTC sessions. Each is a headless page that views the desktop through the gateway and sends its canvas on. */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { bytes, html } from '../core/reply'
import { liveSlice } from '../core/state'
import { issueTicket } from '../world/accounts'
import { GATEWAY_PATH, mintGatewaySession, tokenSubprotocol } from './gateway'
import { closeQuietly, openHeadlessPage } from './headless-browser'

export const ENCODER_PATH = '/api/runtime-gateway/encoder/'

const RFB_CLIENT_FOLDER = join(createRequire(import.meta.url).resolve('@novnc/novnc'), '../..')

export const encoderSessions = liveSlice(
  () => new Map<string, { botId: string; userId: string; page: Page }>(),
)

/** The encoder's page and the modules of its RFB client. None of them holds a secret. */
export async function encoderFile(path: string) {
  if (path === '') return html(await readFile(join(import.meta.dirname, 'encoder.html'), 'utf8'))
  if (!/^(?:core|vendor)\/[\w/-]+\.js$/.test(path)) throw new Failure(404, 'http.not_found')
  const source = await readFile(join(RFB_CLIENT_FOLDER, path)).catch(() => {
    throw new Failure(404, 'http.not_found')
  })
  return bytes(source, 'text/javascript')
}

/** Ends a session of the caller's. False when the caller has no such session. */
export function endEncoderSession({ state, bot, user }: Call, sessionId: string): boolean {
  const session = encoderSessions(state).get(sessionId)
  if (session?.botId !== bot.id || session.userId !== user.id) return false
  encoderSessions(state).delete(sessionId)
  closeQuietly(session.page)
  return true
}

export async function answerOffer(call: Call, offer: string) {
  const { state, bot, user, team } = call
  // With the microphone permission, WebRTC names the page's real addresses, the loopback address among them.
  const page = await openHeadlessPage(state, { permissions: ['microphone'] })
  const sessionId = randomUUID()
  const sessions = encoderSessions(state)
  sessions.set(sessionId, { botId: bot.id, userId: user.id, page })
  page.once('close', () => sessions.delete(sessionId))
  try {
    const host = `localhost:${call.request.socket.localPort}`
    await page.exposeFunction('endSession', () => closeQuietly(page))
    await page.goto(`http://${host}${ENCODER_PATH}`)
    const { session_id, token } = mintGatewaySession(call)
    const url = `ws://${host}${GATEWAY_PATH}${session_id}?ticket=${issueTicket(state, user.id, team.id)}`
    const request = JSON.stringify({ offer, url, protocol: tokenSubprotocol(token) })
    const sdp = await page.evaluate<string>(`encoder.then((answer) => answer(${request}))`)
    call.signal.throwIfAborted()
    return { type: 'answer', sdp, session_id: sessionId }
  } catch (error) {
    closeQuietly(page)
    state.log(`[desktop] no answer to an offer: ${String(error)}`)
    throw new Failure(502, 'http.bad_gateway')
  }
}
