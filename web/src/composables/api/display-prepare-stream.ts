/** The stream in which the server installs and starts what a bot's desktop lacks. */
import { type DisplayPrepareStep, postBotsByBotIdContainerDisplayPrepare } from '@tavro/sdk'
import { isSSEErrorEvent, openJsonSseStream, type SSEErrorEvent } from '@/lib/json-sse'
import { isRecord } from '@/utils/records'

export type DisplayPrepareStreamEvent =
  DisplayPrepareStep | (SSEErrorEvent & { step?: string; i18n_key?: string })

/**
 * Accepts undefined but not null, since typeof null is "object".
 */
const isAbsentOr = (type: 'string' | 'number', value: unknown) => value === undefined || typeof value === type

/**
 * Checks step before it looks at the type, because errors and steps share that field. A type other
 * than error, progress or complete is refused.
 */
export function isDisplayPrepareStreamEvent(value: unknown): value is DisplayPrepareStreamEvent {
  if (!isRecord(value) || !isAbsentOr('string', value.step)) return false
  if (value.type === 'error') return isAbsentOr('string', value.i18n_key) && isSSEErrorEvent(value)
  const isStep = value.type === 'progress' || value.type === 'complete'
  return isStep && isAbsentOr('string', value.message) && isAbsentOr('number', value.percent)
}

export function postBotsByBotIdContainerDisplayPrepareStream(options: {
  path: { bot_id: string }
  signal?: AbortSignal
  headers?: Record<string, string>
}) {
  const { path, signal, headers } = options
  return openJsonSseStream({
    // The stream's own headers are spread last, so they win over a caller's header of the same
    // name. The signal goes to openJsonSseStream and is not set on the request here.
    open: (request) =>
      postBotsByBotIdContainerDisplayPrepare({
        ...request,
        path,
        headers: { ...headers, ...request.headers },
      }),
    isEvent: isDisplayPrepareStreamEvent,
    invalidEventMessage: 'Invalid display preparation stream event',
    failureMessage: 'Display preparation stream failed',
    signal,
  })
}
