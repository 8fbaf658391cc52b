/** What has to happen before an external agent's tool can run. Shared by the Agents tab and the creation of a bot. */
import type {
  BotAgent,
  DependencyPreflightAnswer,
  DependencyPreflightItem,
  WorkspaceDependency,
} from '@tavro/sdk'
import { externalAgentDisplayName } from './external-agents'
import { trimmedText } from './records'

/** The registry that publishes each agent's tool as an app, under the tool's id. */
export const DEPENDENCY_REGISTRY = 'tavro'

export type DependencyRequirement = { dependencyId: string }

/**
 * Only `install` and `platform_unsupported` carry an item, since these two are about the tool
 * itself.
 */
export type EnableFlowStep =
  | { kind: 'satisfied' }
  | { kind: 'unknown' }
  | { kind: 'workspace'; state: 'not_running' | 'missing' }
  | { kind: 'install'; item: WorkspaceDependency }
  | { kind: 'platform_unsupported'; item: WorkspaceDependency }

/**
 * Gives undefined if no id is left after trimming, so that a requirement made here never has an
 * empty `dependencyId`.
 */
export function agentDependencyRequirement(
  agent: Pick<BotAgent, 'dependency'>,
): DependencyRequirement | undefined {
  const dependencyId = trimmedText(agent.dependency?.dependency_id)
  return dependencyId ? { dependencyId } : undefined
}

/**
 * Works without an entry too: the name then comes from the id, `status` stays undefined, and
 * `platform_supported` is true, since only an explicit `platform_unsupported` turns it off.
 */
export const dependencyItemFromPreflight = (
  { dependencyId }: DependencyRequirement,
  entry?: DependencyPreflightItem,
): WorkspaceDependency => ({
  id: dependencyId,
  name: trimmedText(entry?.name) || externalAgentDisplayName(dependencyId),
  category: 'agent',
  source: 'managed',
  installed_version: trimmedText(entry?.installed_version) || undefined,
  status: entry?.state === 'satisfied' ? 'installed' : undefined,
  platform_supported: entry?.state !== 'platform_unsupported',
})

export function resolveEnableFlowStep(
  requirement: DependencyRequirement,
  answer: DependencyPreflightAnswer | undefined,
): EnableFlowStep {
  const state = answer?.workspace_state
  // Comes before the look at the items: a workspace that is missing or not running decides the
  // step, even if the answer also holds an entry that says `satisfied`.
  if (state === 'not_running' || state === 'missing') return { kind: 'workspace', state }
  const entry = answer?.items?.find(({ dependency_id }) => dependency_id === requirement.dependencyId)
  const item = dependencyItemFromPreflight(requirement, entry)
  switch (entry?.state) {
    case 'satisfied':
      return { kind: 'satisfied' }
    case 'missing':
      return { kind: 'install', item }
    case 'platform_unsupported':
      return { kind: 'platform_unsupported', item }
    // Without an answer, or without an entry for this id, `entry` is undefined and ends here, as
    // does a state that no case names.
    default:
      return { kind: 'unknown' }
  }
}
