/** A bot's messaging platforms. A credential with "wrong" in it is refused. */
import { randomUUID } from 'node:crypto'
import type { WebhookTunnelStatus } from '@tavro/sdk'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { dataPlane, del, get, patch, post, put } from '../core/route'
import { liveSlice, type State } from '../core/state'
import { channelsOf, saveChannel } from '../world/channels/configs'
import { PLATFORMS } from '../world/channels/platforms'

const MANAGE = { needs: 'manage' } as const
/**
 * What advanceScan compares the typed number with while a scan waits at 'need_verify_code'.
 */
const NUMBER_ON_THE_PHONE = '4711'

const TUNNEL = {
  enabled: true,
  status: 'ready',
  public_base_url: 'https://hooks.example.com',
} satisfies WebhookTunnelStatus
/** No phone reaches this server, so a code scans itself: one status for each poll, and the last one stays. */
const nextScan = liveSlice(() => ({ statuses: ['wait', 'wait', 'wait', 'scanned', 'confirmed'] }))
/**
 * Keyed by QR code. The bot's id is kept with it, so a code that is polled through another bot
 * reads as expired and doesn't move on.
 */
const scans = liveSlice(() => new Map<string, { botId: string; statuses: string[] }>())

/**
 * Returns the stored entry and not a copy. The status route writes into it, and the delete route
 * finds it again by identity.
 */
function ownConfig({ state, bot, params }: Pick<Call, 'state' | 'bot' | 'params'>) {
  const config = channelsOf(state, bot).find(({ channel_type }) => channel_type === params.platform)
  if (!config) throw new Failure(404, 'channel.config_not_found')
  return config
}

/**
 * The order decides which error is seen: first an unknown platform, then the first required field
 * that is empty or missing, and last the refused value.
 */
function checkCredentials(platform: string, credentials: Record<string, unknown>) {
  const fields = PLATFORMS.find(({ type }) => type === platform)?.config_schema?.fields
  if (!fields) throw new Failure(404, 'http.not_found')
  const field = Object.keys(fields).find((key) => fields[key]?.required && !credentials[key])
  if (field) throw new Failure(400, 'request.field_required', { field })
  // Searches the JSON text, so nested values and even field names count. The match is
  // case-sensitive: "Wrong" passes.
  if (JSON.stringify(credentials).includes('wrong')) throw new Failure(400, 'channel.verification_failed')
}

/**
 * Takes one status off the given array for each poll and leaves the last one. The usual five give
 * 'wait' three times, then 'scanned', then 'confirmed' for the fifth and every later poll.
 */
function advanceScan(statuses: string[], typedNumber?: string): string {
  // The scan stays here until the right number is typed. The step is then dropped and the next
  // status answers the same poll: 'need_verify_code', 'confirmed' with the right number gives
  // 'confirmed' at once.
  if (statuses[0] === 'need_verify_code') {
    if (typedNumber !== NUMBER_ON_THE_PHONE) return 'need_verify_code'
    statuses.shift()
  }
  // Only an empty list gets to 'expired', for example when 'need_verify_code' was its single
  // status.
  return (statuses.length > 1 ? statuses.shift() : statuses[0]) ?? 'expired'
}

export default dataPlane(
  get('/channels', () => PLATFORMS),
  get('/webhook-tunnel/status', () => TUNNEL),
  get('/bots/{id}/channels', MANAGE, ({ state, bot }) => ({ items: channelsOf(state, bot) })),

  get('/bots/{id}/channel/{platform}', MANAGE, ownConfig),
  put('/bots/{id}/channel/{platform}', MANAGE, (call) => {
    const { credentials, disabled = false } = call.body('credentials')
    // Runs before the save, so refused credentials leave an existing configuration as it was.
    checkCredentials(call.params.platform, credentials)
    return saveChannel(call.state, call.bot, { channel_type: call.params.platform, credentials, disabled })
  }),
  patch('/bots/{id}/channel/{platform}/status', MANAGE, (call) =>
    Object.assign(ownConfig(call), { disabled: call.body('disabled').disabled }),
  ),
  del('/bots/{id}/channel/{platform}', MANAGE, (call) => {
    const list = channelsOf(call.state, call.bot)
    // For a platform that isn't set up, ownConfig throws before splice runs, so nothing is
    // removed.
    list.splice(list.indexOf(ownConfig(call)), 1)
  }),
  post('/bots/{id}/channel/{platform}/webhook-endpoint', MANAGE, (call) => {
    const { id, channel_type } = ownConfig(call)
    // The endpoint has to match exactly, down to the platform and the id of the configuration;
    // even a trailing slash is refused. The route only checks the address and stores nothing.
    const expected = `${TUNNEL.public_base_url}/channels/${channel_type}/webhook/${id}`
    if (call.body('endpoint').endpoint !== expected)
      throw new Failure(400, 'channel.webhook_endpoint_invalid')
  }),

  post('/bots/{bot_id}/channel/weixin/qr/start', MANAGE, ({ state, bot }) => {
    const code = randomUUID()
    // Copies the list, because advanceScan shortens it. Without the copy the first scan would use
    // up the statuses of all later codes.
    scans(state).set(code, { botId: bot.id, statuses: [...nextScan(state).statuses] })
    return { qr_code: code, qr_code_url: `https://scan.northwind.test/${code}` }
  }),
  post('/bots/{bot_id}/channel/weixin/qr/poll', MANAGE, (call) => {
    const { qr_code, verify_code } = call.body('qr_code')
    const scan = scans(call.state).get(qr_code)
    const status = scan?.botId === call.bot.id ? advanceScan(scan.statuses, verify_code) : 'expired'
    // Saved before the answer goes out, so a client that reads 'confirmed' can load the channel
    // right away.
    if (status === 'confirmed') {
      const credentials = { token: randomUUID() }
      saveChannel(call.state, call.bot, { channel_type: 'weixin', credentials, disabled: false })
    }
    return { status }
  }),
)

/**
 * Swaps the list on the shared nextScan object. Codes that were already started hold their own
 * copy and go on as before.
 */
export const commands = {
  /**
   * Sets the statuses that later QR codes go through: `{"statuses": ["need_verify_code", "confirmed"]}`. The code to
   * verify is 4711.
   */
  scan: ({ statuses }: { statuses: string[] }, state: State) => Object.assign(nextScan(state), { statuses }),
}
