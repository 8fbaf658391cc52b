import type { DisplayInfo } from '@tavro/sdk'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { dataPlane, del, get, post, site, socket } from '../core/route'
import { slice, type State } from '../core/state'
import { answerOffer, ENCODER_PATH, encoderFile, encoderSessions, endEncoderSession } from '../remote/encoder'
import { GATEWAY_PATH, mintGatewaySession, serveGateway, sharedDesktop } from '../remote/gateway'
import { isBrowserRunning } from '../remote/headless-browser'
import { desktopNotes } from '../remote/page-desktop'
import { botIds } from '../world/bots'
import { settingsOf } from './bot-settings'

const STEPS = ['checking', 'system', 'installing', 'browser', 'starting', 'desktop', 'styling']
const STEP_MS = 400
const MANAGE = { needs: 'manage' } as const

const preparedBots = slice('prepared-desktops', () => new Set<string>([botIds.mira]))

function displayInfo({ state, bot }: Call): DisplayInfo {
  const enabled = settingsOf(state, bot).display_enabled === true
  const isReady = enabled && preparedBots(state).has(bot.id)
  return {
    enabled,
    available: isReady,
    running: isReady,
    desktop_available: isReady,
    browser_available: isReady,
    encoder_available: true,
    ...(enabled && !isReady && { unavailable_reason: 'display server not reachable' }),
  }
}

function requireDisplay(call: Call, flag: 'enabled' | 'running') {
  if (!displayInfo(call)[flag]) throw new Failure(409, 'workspace.not_ready')
}

export default [
  dataPlane(
    get('/bots/{bot_id}/container/display', MANAGE, displayInfo),
    post('/bots/{bot_id}/container/display/prepare', MANAGE, async function* (call) {
      requireDisplay(call, 'enabled')
      for (const [index, step] of STEPS.entries()) {
        yield { type: 'progress' as const, step, percent: (100 * (index + 1)) / (STEPS.length + 1) }
        if (!(await call.pause(STEP_MS))) return
      }
      preparedBots(call.state).add(call.bot.id)
      yield { type: 'complete' as const, step: 'complete', percent: 100 }
    }),
    post('/bots/{bot_id}/container/display/webrtc/offer', MANAGE, (call) => {
      const { sdp, session_id: replacedId } = call.body('type', 'sdp')
      requireDisplay(call, 'running')
      if (replacedId) endEncoderSession(call, replacedId)
      return answerOffer(call, sdp)
    }),
    del('/bots/{bot_id}/container/display/sessions/{session_id}', MANAGE, (call) => {
      if (!endEncoderSession(call, call.params.session_id))
        throw new Failure(404, 'display.session_not_found')
    }),
    post('/bots/{bot_id}/container/display/runtime-session', MANAGE, (call) => {
      requireDisplay(call, 'enabled')
      return mintGatewaySession(call)
    }),
  ),
  site(
    socket(`${GATEWAY_PATH}{session_id}`, (call, line) => serveGateway(call, call.params.session_id, line)),
    get(`${ENCODER_PATH}{path...}`, { open: true }, ({ params }) => encoderFile(params.path)),
  ),
]

export const commands = {
  /** Tells what a desktop holds, and what runs for it: `{"bot": ID}`, Mira's unless given. */
  desktop: async ({ bot = botIds.mira }: { bot?: string }, state: State) => {
    const desktop = await sharedDesktop(state, bot).current()
    return {
      notes: desktopNotes(state).get(bot) ?? '',
      keys: [...(desktop?.heldKeys ?? [])],
      buttons: desktop?.buttonMask ?? 0,
      webrtcSessions: encoderSessions(state).size,
      isBrowserRunning: isBrowserRunning(state),
    }
  },
}
