/*
 * Runs one operation on a bot's app, such as an install or a removal, and streams the server's
 * events about it. streamAppOperation hands streamJsonSse a function that opens the request; in
 * it, send picks the endpoint by the action and throws when fields that this action needs are
 * missing. The request type leaves most fields optional, so what an action requires is checked
 * only at run time. isAppStreamEvent decides which events are valid.
 */
import {
  type AppStreamEvent,
  deleteBotsByBotIdAppsByInstallationId,
  postBotsByBotIdApps,
  postBotsByBotIdAppsByInstallationIdResume,
  postBotsByBotIdAppsUpdate,
} from '@tavro/sdk'
import { teamHeader } from '@/lib/api-client'
import { isOptionalText, isSSEErrorEvent, type SSERequestOptions, streamJsonSse } from '@/lib/json-sse'
import { isRecord, isText, trimmedText } from '@/utils/records'

export type AppAction = 'install' | 'update' | 'resume' | 'remove'
export type AppInstallTarget = { registryId: string; appId: string; revision: string }
export type AppUpdateChoice = { release: boolean; dependencies: string[] }

export interface AppRequest {
  botId: string
  action: AppAction
  registryId?: string
  appId?: string
  installationId?: string
  install?: AppInstallTarget
  update?: AppUpdateChoice
  removeUnreferencedRequired?: boolean
}

export interface AppStreamOptions extends AppRequest {
  teamId?: string
  signal?: AbortSignal
  /** Called with the successful response, before its events are read. */
  onResponse?: (response: Response) => void
}

const STEP_KINDS = new Set<unknown>(['app', 'dependency', 'skills', 'connector'])
const INVALID_EVENT = 'Invalid app stream event'

export function isAppStreamEvent(value: unknown): value is AppStreamEvent {
  // A kind is checked on every event that has one, whatever its type; the step events below also
  // need it to be text.
  if (!isRecord(value) || (value.kind !== undefined && !STEP_KINDS.has(value.kind))) return false
  switch (value.type) {
    case 'started':
    case 'done':
      return [value.id, value.version, value.status].every(isOptionalText)
    case 'step':
      return [value.kind, value.id].every(isText)
    case 'log':
      return (value.stream === 'stdout' || value.stream === 'stderr') && isOptionalText(value.data)
    case 'step_done':
      return (
        [value.kind, value.id, value.status].every(isText) &&
        [value.version, value.message, value.code].every(isOptionalText)
      )
    default:
      return isSSEErrorEvent(value)
  }
}

/**
 * Resume and remove address an existing installation, so a missing or blank id stops them before a
 * request is made.
 */
function requireInstallation({ botId, installationId }: AppRequest) {
  const installation_id = trimmedText(installationId)
  if (!installation_id) throw new Error('installation id is required')
  return { bot_id: botId, installation_id }
}

function send(wanted: AppRequest, request: SSERequestOptions) {
  const { action, install, update, registryId, appId } = wanted
  const path = { bot_id: wanted.botId }
  if (action === 'install') {
    if (!install) throw new Error('install target is required')
    const body = { registry_id: install.registryId, app_id: install.appId, revision: install.revision }
    return postBotsByBotIdApps({ ...request, path, body })
  }
  if (action === 'update') {
    if (!update || !registryId || !appId) throw new Error('update selection is required')
    return postBotsByBotIdAppsUpdate({
      ...request,
      path,
      body: { registry_id: registryId, app_id: appId, ...update },
    })
  }
  if (action === 'resume') {
    return postBotsByBotIdAppsByInstallationIdResume({ ...request, path: requireInstallation(wanted) })
  }
  // What is left is the removal. A false flag becomes undefined, so the query holds the option
  // only when it is true.
  const query = { remove_unreferenced_required: wanted.removeUnreferencedRequired || undefined }
  return deleteBotsByBotIdAppsByInstallationId({ ...request, path: requireInstallation(wanted), query })
}

export const streamAppOperation = (options: AppStreamOptions) =>
  streamJsonSse<AppStreamEvent>({
    open: (request) =>
      send(options, {
        ...request,
        headers: { ...request.headers, ...teamHeader(options.teamId) },
        // Calls the fetch that came with the request, so what streamJsonSse does in it still
        // applies. If that call fails, onResponse is not called.
        async fetch(input, init) {
          const response = await request.fetch(input, init)
          options.onResponse?.(response)
          return response
        },
      }),
    isEvent: isAppStreamEvent,
    // A log event may come without data; an empty text spares its readers that case.
    normalizeEvent: (event) => (event.type === 'log' ? { ...event, data: event.data ?? '' } : event),
    paced: true,
    invalidEventMessage: INVALID_EVENT,
    failureMessage: 'App stream failed',
    signal: options.signal,
  })
