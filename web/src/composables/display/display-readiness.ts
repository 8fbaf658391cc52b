/** Finds out whether a bot's desktop can be shown, and has the server prepare it where that helps. */
import { type DisplayInfo, type DisplayPrepareStep, getBotsByBotIdContainerDisplay } from '@tavro/sdk'
import { promiseTimeout } from '@vueuse/core'
import { postBotsByBotIdContainerDisplayPrepareStream } from '@/composables/api/display-prepare-stream'
import { renderI18nMessage } from '@/i18n/catalogs'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import type { DisplayPrepareProgress } from './types'

/**
 * Twelve reloads with half a second before each give the server about six seconds after
 * preparation, plus the time of the requests themselves.
 */
const PREPARE_MAX_WAIT_ATTEMPTS = 12
const PREPARE_WAIT_INTERVAL_MS = 500

/** The server's phrases, with their keys under `chat.display.unavailable`. */
const UNAVAILABLE_TEXTS = new Map([
  ['workspace is not reachable', 'container'],
  ['container not reachable', 'container'],
  ['display bundle unavailable', 'bundle'],
  ['display server not reachable', 'server'],
  ['gstreamer unavailable', 'encoder'],
  ['manager not configured', 'manager'],
  ['browser unavailable', 'browser'],
  ['desktop unavailable', 'desktop'],
  ['toolkit unavailable', 'toolkit'],
])
/**
 * With one of these as the reason, no preparation is started and the obstacle is reported at once.
 * The match is exact, so a phrase has to be spelled here as in the table above.
 */
const BEYOND_PREPARATION = new Set([
  'workspace is not reachable',
  'container not reachable',
  'manager not configured',
])
/**
 * Each name is also the last part of a key under `chat.display.prepare`, so a step added here
 * needs a text there. Other steps show the server's own message.
 */
const STEPS_WITH_TEXT = new Set([
  'checking',
  'toolkit',
  'system',
  'installing',
  'browser',
  'starting',
  'desktop',
  'styling',
  'complete',
])

/** Why there is no desktop: a text for the user, and the failure behind it if there was one. */
export interface DisplayObstacle {
  reason: string
  failure?: unknown
}

export interface ReadinessCheck {
  botId: string
  signal: AbortSignal
  onProgress: (progress: DisplayPrepareProgress) => void
}

const isServed = (info: DisplayInfo) => info.available === true && info.running === true

/**
 * The flags are not treated alike: the first three must be true, while a missing desktop or
 * browser flag counts as ready and only an explicit false holds the display back. `obstacleIn`
 * draws the same line, so an enabled display that is not ready yields an obstacle there.
 */
const isDisplayReady = (info: DisplayInfo) =>
  info.enabled === true &&
  isServed(info) &&
  info.desktop_available !== false &&
  info.browser_available !== false

/**
 * A missing encoder rules preparation out only when the flag and the reason agree. A display that
 * is ready gives false too, so false alone does not mean failure: the caller still has to ask
 * `obstacleIn`.
 */
function canPrepareDisplay(info: DisplayInfo): boolean {
  const reason = info.unavailable_reason ?? ''
  const lacksEncoder = info.encoder_available === false && reason === 'gstreamer unavailable'
  return info.enabled === true && !BEYOND_PREPARATION.has(reason) && !lacksEncoder && !isDisplayReady(info)
}

function formatUnavailableReason(phrase = ''): string {
  const name = UNAVAILABLE_TEXTS.get(phrase)
  if (name) return renderI18nMessage(`chat.display.unavailable.${name}`)
  return phrase || renderI18nMessage('chat.display.status.unavailable')
}

/**
 * The server's reason counts only while nothing is served. After that, fixed phrases name the
 * missing part, the desktop before the browser.
 */
function obstacleIn(info: DisplayInfo): DisplayObstacle | undefined {
  if (!isServed(info)) return { reason: formatUnavailableReason(info.unavailable_reason) }
  if (info.desktop_available === false) return { reason: formatUnavailableReason('desktop unavailable') }
  if (info.browser_available === false) return { reason: formatUnavailableReason('browser unavailable') }
  return undefined
}

export const obstacleOf = (
  failure: unknown,
  fallbackKey = 'chat.display.status.unavailable',
): DisplayObstacle => ({
  reason: resolveApiErrorMessage(failure, renderI18nMessage(fallbackKey)),
  failure,
})

function prepareEventMessage({ step = '', message }: Pick<DisplayPrepareStep, 'step' | 'message'>): string {
  if (STEPS_WITH_TEXT.has(step)) return renderI18nMessage(`chat.display.prepare.${step}`)
  return message || renderI18nMessage('chat.display.prepare.default')
}

async function prepareDisplay({
  botId,
  signal,
  onProgress,
}: ReadinessCheck): Promise<DisplayObstacle | undefined> {
  const failed = (failure: unknown) => obstacleOf(failure, 'chat.display.prepare.failed')
  let progress = { percent: 5, message: prepareEventMessage({ step: 'checking' }), step: 'checking' }
  onProgress(progress)
  try {
    const { stream } = await postBotsByBotIdContainerDisplayPrepareStream({ path: { bot_id: botId }, signal })
    for await (const event of stream) {
      signal.throwIfAborted()
      if (event.type === 'error') return failed(event)
      // An event without a percent or step keeps the previous one: after 40 percent, an event that
      // carries only a step stays at 40. The message is not inherited, and comes from the event
      // alone.
      const { percent = progress.percent, step = progress.step } = event
      progress = { percent, step, message: prepareEventMessage(event) }
      onProgress(progress)
      // A stream that ends without this event is no failure either, because the caller loads the
      // state again and judges by that.
      if (event.type === 'complete') break
    }
    return undefined
  } catch (error) {
    return failed(error)
  }
}

/** Resolves to undefined when the desktop is ready. Rejects when the server can't be asked, and on abort. */
export async function ensureReady(check: ReadinessCheck): Promise<DisplayObstacle | undefined> {
  const { botId, signal } = check

  async function loadInfo(): Promise<DisplayInfo> {
    // Checked before the request because the pause between attempts does not listen to the signal,
    // and again after it so that a late answer is not used.
    signal.throwIfAborted()
    const { data } = await getBotsByBotIdContainerDisplay({
      path: { bot_id: botId },
      signal,
      throwOnError: true,
    })
    signal.throwIfAborted()
    return data ?? {}
  }

  let info = await loadInfo()
  if (info.enabled !== true) return { reason: renderI18nMessage('chat.display.unavailable.disabled') }
  // Two cases end here: a display that is ready, which gives undefined, and one that preparation
  // can't help.
  if (!canPrepareDisplay(info)) return obstacleIn(info)

  const obstacle = await prepareDisplay(check)
  if (obstacle) return obstacle
  info = await loadInfo()
  for (let attempt = 0; attempt < PREPARE_MAX_WAIT_ATTEMPTS && !isDisplayReady(info); attempt++) {
    await promiseTimeout(PREPARE_WAIT_INTERVAL_MS)
    info = await loadInfo()
  }
  // When the attempts run out, the last state names what is still missing.
  return obstacleIn(info)
}
