/**
 * Brings a creation to the point where bot and workspace exist. Each step resolves to true then; otherwise it has
 * recorded its failure.
 */
import { type BotCreateStreamEvent, type BotRecord, getBotsById, getBotsByIdChecks } from '@tavro/sdk'
import { promiseTimeout } from '@vueuse/core'
import { appendBotCreateTerminalLine } from '@/composables/api/botCreateTerminal'
import { collectBotCreateProgressStream, postBotsStream } from '@/composables/api/useBotCreateStream'
import { postBotsByBotIdContainerStream } from '@/composables/api/useContainerStream'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorStatus, shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import type { CreationRequest } from '@/lib/created-bot-session'
import { botCheckDetail } from '@/utils/bot-check'
import { trimmedText } from '@/utils/records'
import {
  addLine,
  beginStep,
  callOptions,
  type Creation,
  type CreationFailure,
  describeFailure,
  fail,
  finishLine,
  saveSession,
} from './creation'

/**
 * With a budget of 900,000 ms this makes about 450 waits, or 15 minutes, before resume gives up on
 * a bot that is still being created.
 */
export const BOT_STATUS_POLL_INTERVAL_MS = 2000
export const BOT_STATUS_POLL_BUDGET_MS = 900_000
export const REQUEST_DELETED = 'bot.create_request_deleted'
const BOT_STATUS_CREATING = 'creating'
const BOT_STATUS_FAILED = 'failed'
const CONTAINER_INIT_CHECK = 'container.init'

/**
 * A function, not an open stream, so that the request starts inside the try block of
 * followWorkspaceStream and its failure is handled there.
 */
type OpenStream = () => Promise<{ stream: AsyncIterable<BotCreateStreamEvent> }>

/**
 * The key must stay the same when a request with an unknown outcome is repeated, so that the
 * server can tell a repeat from a new bot.
 */
export function createBot(creation: Creation, { payload, key }: CreationRequest): Promise<boolean> {
  const { headers, signal } = callOptions(creation)
  const open = () =>
    postBotsStream({ body: payload, headers: { ...headers, 'Idempotency-Key': key }, signal })
  return followWorkspaceStream(creation, open, 'ready')
}

/**
 * The bot exists already, so the stream is done at "complete"; a creation has to reach "ready".
 */
export function retryWorkspace(creation: Creation, botId: string): Promise<boolean> {
  const { headers, signal } = callOptions(creation)
  const open = () => postBotsByBotIdContainerStream({ path: { bot_id: botId }, body: {}, headers, signal })
  return followWorkspaceStream(creation, open, 'complete')
}

async function followWorkspaceStream(
  creation: Creation,
  open: OpenStream,
  finalEvent: 'ready' | 'complete',
): Promise<boolean> {
  beginStep(creation)
  creation.progress = { phase: 'pulling' }
  // Set only by the final event. An end of the stream without it is not taken as success.
  let isConfirmed = false
  try {
    const { bot, setupError, errorCode, errorDetails } = await collectBotCreateProgressStream(
      (await open()).stream,
      {
        initialState: { bot: creation.bot },
        onEvent(event) {
          if (event.type === finalEvent) isConfirmed = true
          // The "ready" line follows after the setup.
          if (event.type !== 'ready') creation.lines = appendBotCreateTerminalLine(creation.lines, event)
        },
        // The bot is saved as soon as the stream names it, so a reload from then on can continue
        // with its record. A state without progress keeps the last one shown.
        onState(state) {
          creation.progress = state.progress ?? creation.progress
          creation.bot = state.bot
          saveSession(creation)
        },
      },
    )
    const failure = {
      text: setupError || renderI18nMessage('errors.internal'),
      code: errorCode,
      details: errorDetails,
    }
    // The order matters: without a bot there is nothing to resume. If the server gave no error
    // code either, the bot may still have been made, so the outcome stays open.
    if (!bot) fail(creation, 'error', { ...failure, isOutcomeOpen: !errorCode })
    else if (errorCode) fail(creation, 'workspace-error', failure)
    // A stream that broke off, or ended without its final event, proves nothing: read the bot's record.
    else if (setupError !== undefined || !isConfirmed) return await resume(creation, bot.id)
    else return true
  } catch (error) {
    // A bot known from the stream or from an earlier attempt makes this a workspace failure, which
    // can be retried without creating another bot.
    if (creation.bot) fail(creation, 'workspace-error', describeFailure(error))
    else failWithoutBot(creation, error)
  }
  return false
}

function failWithoutBot(creation: Creation, error: unknown) {
  const failure = describeFailure(error)
  // A conflict without a code counts as a taken name; a code from the server is kept.
  if (apiErrorStatus(error) === 409) failure.code ??= 'bot.name_taken'
  creation.bot = undefined
  fail(creation, 'error', { ...failure, isOutcomeOpen: shouldPreserveIdempotencyKeyOnError(error) })
}

export async function resume(creation: Creation, botId: string): Promise<boolean> {
  beginStep(creation)
  // The stream may already have added this line before it broke off; a second one would show the
  // step twice.
  if (creation.lines.at(-1)?.kind !== 'creating') addLine(creation, { kind: 'creating', status: 'running' })
  creation.progress = { phase: 'creating' }
  let bot: BotRecord
  try {
    bot = await awaitBotSettled(creation, botId)
  } catch (error) {
    // A 404 means that the bot is gone, so the creation falls back to having none. After other
    // errors the bot is kept, and inReading marks that the reading failed, not necessarily the
    // workspace.
    if (apiErrorStatus(error) === 404) failWithoutBot(creation, error)
    else fail(creation, 'workspace-error', { ...describeFailure(error), inReading: true })
    return false
  }
  // The record wins, but fields that only the earlier bot object has are kept.
  creation.bot = { ...creation.bot, ...bot }
  if (!creation.display?.display_name && bot.display_name) {
    creation.display = { display_name: bot.display_name, avatar_url: bot.avatar_url }
  }
  switch (bot.status) {
    case BOT_STATUS_FAILED:
      fail(creation, 'workspace-error', await workspaceFailure(creation, botId))
      return false
    // awaitBotSettled returns this status only when the budget is used up.
    case BOT_STATUS_CREATING:
      fail(creation, 'workspace-error', {
        text: renderI18nMessage('bots.create.stillProvisioning'),
        code: 'workspace_setup_timeout',
      })
      return false
    case 'deleting':
      // Passed in the shape of an API error, so that a bot under deletion takes the same path as a
      // failed request.
      failWithoutBot(creation, { code: REQUEST_DELETED, status: 410 })
      return false
    default:
      finishLine(creation)
      return true
  }
}

async function awaitBotSettled(creation: Creation, id: string): Promise<BotRecord> {
  const deadline = Date.now() + BOT_STATUS_POLL_BUDGET_MS
  for (;;) {
    const { data: bot } = await getBotsById({ ...callOptions(creation), path: { id } })
    // Checked after the read, so the bot is read at least once, even with no time left.
    if (bot.status !== BOT_STATUS_CREATING || Date.now() >= deadline) return bot
    await promiseTimeout(BOT_STATUS_POLL_INTERVAL_MS)
  }
}

async function workspaceFailure(creation: Creation, id: string): Promise<CreationFailure> {
  const general = { text: renderI18nMessage('bots.create.failedSubtitle'), code: 'workspace_setup_failed' }
  // The checks only name the cause: without them the failure is told in general words.
  const answer = await getBotsByIdChecks({ ...callOptions(creation), path: { id } }).catch(() => undefined)
  const check = answer?.data.items?.find(
    ({ type, status }) => type === CONTAINER_INIT_CHECK && status === 'error',
  )
  // Without a matching check the text is undefined, and a blank detail trims to nothing; both give
  // the general failure.
  const text = check && botCheckDetail(check, renderI18nMessage).trim()
  return text ? { text, code: trimmedText(check.metadata?.setup_error_code) || general.code } : general
}
