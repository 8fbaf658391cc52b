import { type ContainerCreateRequest, postBotsByBotIdContainer } from '@tavro/sdk'
import { openJsonSseStream } from '@/lib/json-sse'
import { isContainerCreateStreamEvent } from './container-stream-events'

interface ContainerStreamOptions {
  path: { bot_id: string }
  body: ContainerCreateRequest
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** Builds a bot's workspace. A stream may end without "complete": read the server's state before telling success. */
export const postBotsByBotIdContainerStream = ({ path, body, headers, signal }: ContainerStreamOptions) =>
  openJsonSseStream({
    open: (options) =>
      postBotsByBotIdContainer({ ...options, path, body, headers: { ...headers, ...options.headers } }),
    isEvent: isContainerCreateStreamEvent,
    invalidEventMessage: 'Invalid workspace creation stream event',
    failureMessage: 'Workspace creation stream failed',
    signal,
  })
