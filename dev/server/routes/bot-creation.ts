/*
 * Creates bots and tells whether a name can be had. `createBot` makes its checks first, then adds
 * the bot, sets its access and size, and starts the build. The route streams the new bot, the
 * progress of the build and the finished bot. Requests are remembered by idempotency key, so a
 * repeated one joins the stream of the bot it already made.
 */
import { randomUUID } from 'node:crypto'
import type { BotCreateRequest } from '@tavro/sdk'
import { Failure, invalidField } from '../core/failure'
import { dataPlane, get, post } from '../core/route'
import { slice, type State } from '../core/state'
import { checkBotName, freeName, nameObstacle } from '../world/bot-names'
import { addBot, type Bot, botRecord, bots } from '../world/bots'
import { ACL_PRESETS, applyAclPreset } from '../world/channels/access'
import { followBuild, nextBuild, startBuild } from '../world/provisioning'
import { runtimeStatus, type Team } from '../world/teams'
import { checkCloudSize, COMPUTER_CLASSES, DEFAULT_CLASS_CODE, sizingOf } from '../world/workspace-sizes'
import { capabilities } from './ping'

const DEFAULT_VOLUME_BYTES = 20 * 1024 ** 3

/** Earlier requests, keyed by team, user and idempotency key, each with the bot that it created. */
const requests = slice('bot-create-requests', () => new Map<string, { body: string; botId: string }>())

/**
 * Turns the requested class and volume into a size in numbers. Without metadata, the default class
 * is taken with 20 * 1024 ** 3 = 21,474,836,480 bytes of storage.
 */
function cloudSize(state: State, team: Team, { metadata }: BotCreateRequest) {
  const code = metadata?.initial_workspace_class_code ?? DEFAULT_CLASS_CODE
  // An unknown class code doesn't fail on this line: it gives 0 CPU and 0 memory, which
  // `checkCloudSize` then gets to judge.
  const { cpu_millicores = 0, memory_bytes = 0 } = COMPUTER_CLASSES.find((offer) => offer.code === code) ?? {}
  const storage_bytes = metadata?.initial_volume_capacity_bytes ?? DEFAULT_VOLUME_BYTES
  if (!Number.isSafeInteger(storage_bytes) || storage_bytes <= 0) throw new Failure(400, 'http.bad_request')
  const size = { cpu_millicores, memory_bytes, storage_bytes }
  checkCloudSize(state, team, size)
  return size
}

function createBot(state: State, team: Team, ownerId: string, body: BotCreateRequest): Bot {
  const { display_name, name = freeName(state, team, display_name), acl_preset = 'allow_all' } = body
  if (runtimeStatus(team) !== 'READY') throw new Failure(503, 'workspace.not_ready')
  checkBotName(state, team, name)
  if (!ACL_PRESETS.has(acl_preset)) throw invalidField('acl_preset')
  // Without the cloud runtime `size` is false, and the sizes in the body are neither checked nor
  // stored. This is the last check before `addBot`, so a request refused up to here leaves no bot
  // behind.
  const size = capabilities(state).cloud_runtime && cloudSize(state, team, body)

  const bot = addBot(state, {
    teamId: team.id,
    ownerId,
    name,
    displayName: display_name.trim(),
    avatarUrl: body.avatar_url ?? '',
    timezone: body.timezone ?? '',
    active: body.is_active ?? true,
    status: 'creating',
  })
  applyAclPreset(state, bot, acl_preset)
  // Both fields hold the same object, so a later change must replace it rather than edit it in
  // place.
  if (size) Object.assign(sizingOf(state, bot), { desired: size, applied: size })
  startBuild(state, bot)
  return bot
}

export default dataPlane(
  get('/bots/name-availability', ({ state, team, query }) => {
    const reason = nameObstacle(state, team, query.get('name') ?? '', query.get('exclude_bot_id'))
    return { available: !reason, reason }
  }),

  /** A repeated idempotency key follows the creation that the key began. */
  post('/bots', async function* (call) {
    const { state, team, user } = call
    const body = call.body('display_name')
    // Without the header, a random id makes the key unique, so such a request never counts as a
    // repeat.
    const key = `${team.id} ${user.id} ${call.header('idempotency-key') || randomUUID()}`
    const earlier = requests(state).get(key)
    // Bodies are compared as JSON text, so the same fields in another order count as a different
    // body.
    if (earlier && earlier.body !== JSON.stringify(body)) throw new Failure(422, 'http.unprocessable_entity')
    const bot = earlier ? bots(state).get(earlier.botId) : createBot(state, team, user.id, body)
    if (!bot || bot.status === 'deleting') throw new Failure(409, 'bot.create_request_deleted')
    // Stored only after `createBot` has succeeded: a refused creation leaves its key free for
    // another try.
    requests(state).set(key, { body: JSON.stringify(body), botId: bot.id })

    yield { type: 'bot_created' as const, bot: botRecord(bot, user) }
    yield* followBuild(call, bot)
    yield { type: 'ready' as const, bot: botRecord(bot, user) }
  }),
)

export const commands = {
  /** The next workspace is not built: `{"code": "workspace.image_not_found"}`. */
  'fail-build': ({ code = 'workspace.image_registry_unavailable' }: { code?: string }, state: State) =>
    Object.assign(nextBuild(state), { failWith: code }),
}
