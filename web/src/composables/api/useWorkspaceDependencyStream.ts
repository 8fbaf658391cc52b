/*
 * Starts an install, update or reinstall of a workspace tool and streams its progress. The action
 * selects the SDK call, which is handed to `streamJsonSse` as the way to open the stream, along
 * with the guard that decides whether a received value is a valid event.
 */
import {
  type DependencyStreamEvent,
  postBotsByBotIdDependenciesByDepIdInstall,
  postBotsByBotIdDependenciesByDepIdReinstall,
  postBotsByBotIdDependenciesByDepIdUpdate,
} from '@tavro/sdk'
import { teamHeader } from '@/lib/api-client'
import { isOptionalText, isSSEErrorEvent, streamJsonSse } from '@/lib/json-sse'
import { isRecord, trimmedText } from '@/utils/records'
import type { DependencyAction } from '@/utils/workspace-dependency'

export interface DependencyRequestOptions {
  version?: string
  definitionRevision?: string
  sessionId?: string
  prerequisiteRevisions?: Record<string, string>
}

const REQUESTS = {
  install: postBotsByBotIdDependenciesByDepIdInstall,
  update: postBotsByBotIdDependenciesByDepIdUpdate,
  reinstall: postBotsByBotIdDependenciesByDepIdReinstall,
}

/**
 * An empty map passes, while a single value that is not a string fails the whole map.
 */
const isTextMap = (value: unknown) =>
  isRecord(value) && !Array.isArray(value) && Object.values(value).every((text) => typeof text === 'string')

export function isWorkspaceDependencyStreamEvent(value: unknown): value is DependencyStreamEvent {
  // Any kind of event may carry a revision, so it is checked once before the kinds are told apart.
  if (!isRecord(value) || !isOptionalText(value.definition_revision)) return false
  switch (value.type) {
    case 'started':
      return typeof value.dependency_id === 'string' && isOptionalText(value.version)
    case 'log':
      return (value.stream === 'stdout' || value.stream === 'stderr') && typeof value.data === 'string'
    case 'done':
      // The entrypoints may be left out, but if present they must map names to strings.
      return (
        isOptionalText(value.version) && (value.entrypoints === undefined || isTextMap(value.entrypoints))
      )
    default:
      // A type not listed above is accepted only if it has the shape of an error event.
      return isSSEErrorEvent(value)
  }
}

export function streamDependencyOperation(
  botId: string,
  depId: string,
  action: DependencyAction,
  options: DependencyRequestOptions & { teamId?: string; signal?: AbortSignal } = {},
) {
  // Blank texts become undefined. If nothing is left, no body is sent at all; an empty
  // `prerequisiteRevisions` object still counts as something.
  const body = {
    version: trimmedText(options.version) || undefined,
    definition_revision: trimmedText(options.definitionRevision) || undefined,
    session_id: trimmedText(options.sessionId) || undefined,
    prerequisite_revisions: options.prerequisiteRevisions,
  }
  return streamJsonSse({
    // The team header is spread after the headers from `streamJsonSse`, so it adds to them and
    // wins on a clash.
    open: (request) =>
      REQUESTS[action]({
        ...request,
        headers: { ...request.headers, ...teamHeader(options.teamId) },
        path: { bot_id: botId, dep_id: depId },
        body: Object.values(body).some(Boolean) ? body : undefined,
      }),
    isEvent: isWorkspaceDependencyStreamEvent,
    paced: true,
    invalidEventMessage: 'Invalid workspace dependency stream event',
    failureMessage: 'Workspace dependency stream failed',
    signal: options.signal,
  })
}
