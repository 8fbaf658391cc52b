/** The rules for the agent that is chosen on a draft, and for the session that is made from it. */
import { botAgentRuntimeForProvider, normalizeBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { trimmedText } from '@/utils/records'
import type { ACPRuntimeStatus, ExternalAgentInput } from './types'

export const DEFAULT_PROJECT_PATH = '/data'

export function normalizedExternalAgentInput({ botAgentId, ...input }: ExternalAgentInput) {
  const recordId = trimmedText(botAgentId)
  return {
    ...input,
    ...(recordId && { botAgentId: recordId }),
    runtime: normalizeBotAgentRuntime(input.runtime) || botAgentRuntimeForProvider(input.agentId),
    agentId: input.agentId.trim(),
    projectPath: trimmedText(input.projectPath) || DEFAULT_PROJECT_PATH,
  }
}

/** Model, effort, modes and title are choices within a session, so they are no part of its identity. */
export function externalAgentIdentity(input: ExternalAgentInput): string {
  const { sessionMode, botAgentId, runtime, agentId, projectPath } = normalizedExternalAgentInput(input)
  return [sessionMode ?? 'chat', botAgentId ?? '', runtime, agentId, projectPath].join('\0')
}

export function agentSessionRuntimeType(input: ExternalAgentInput): string {
  const { runtime } = normalizedExternalAgentInput(input)
  return runtime === 'acp' ? 'acp_agent' : runtime
}

/** The `runtime_metadata` of a new session. */
export function externalAgentSessionMetadata(given: ExternalAgentInput): Record<string, string> {
  const input = normalizedExternalAgentInput(given)
  return {
    ...(input.runtime === 'acp' && {
      project_path: input.projectPath,
      ...(!input.botAgentId && { acp_agent_id: input.agentId }),
      ...(input.acpModelId && { acp_model_id: input.acpModelId }),
      ...(input.acpReasoningEffort && { acp_reasoning_effort: input.acpReasoningEffort }),
    }),
    ...(input.permissionMode && { permission_mode: input.permissionMode }),
    ...(input.planMode !== undefined && { collaboration_mode: input.planMode ? 'plan' : 'default' }),
  }
}

/** An agent's options, with what was chosen on the draft in place of the agent's defaults. */
export function draftRuntimeStatus(
  options: ACPRuntimeStatus | null,
  input: ExternalAgentInput | null,
): ACPRuntimeStatus | null {
  if (!options || !input) return options
  const { models, reasoning, modes } = options
  const { acpModelId, acpReasoningEffort, permissionMode } = input
  return {
    ...options,
    ...(models && acpModelId && { models: { ...models, current_model_id: acpModelId } }),
    ...(reasoning &&
      acpReasoningEffort && { reasoning: { ...reasoning, current_effort: acpReasoningEffort } }),
    ...(modes && permissionMode && { modes: { ...modes, current_mode_id: permissionMode } }),
  }
}

/** Refuses a blank choice before any request. Callers show their own text for the error. */
export function requireACPChoice(what: 'model' | 'reasoning effort' | 'mode', value: string): string {
  if (!value.trim()) throw new Error(`ACP ${what} is not selected`)
  // A mode's id is the agent's own word, blanks included.
  return what === 'mode' ? value : value.trim()
}
