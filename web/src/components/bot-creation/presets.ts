/** What a new bot can start with: an agent, a policy for chat apps, a name. */
import type { AcpProfile } from '@tavro/sdk'
import type { BotCreateStartOptions } from '@/lib/created-bot-session'
import { TAVRO_AGENT_VALUE } from '@/lib/onboarding-session'
import type { DirectAgentRuntime } from '@/utils/bot-agent-runtimes'
import { botAgentRuntimeOptions } from '@/utils/bot-agents'
import { externalAgentDisplayName } from '@/utils/external-agents'

export interface AgentAccountStatus {
  /** The creation may go ahead with this account. */
  ready: boolean
  busy: boolean
  /** The id of the staged API key; empty without one. */
  id: string
  /**
   * Goes into the agent's metadata through `directAgentOption`, for example `api_key`.
   */
  auth: string
}
export const NO_ACCOUNT: AgentAccountStatus = { ready: false, busy: false, id: '', auth: '' }

export const directAgentOption = (
  runtime: DirectAgentRuntime,
  { auth, id }: AgentAccountStatus,
): BotCreateStartOptions['agent'] => ({
  name: externalAgentDisplayName(runtime),
  provider: runtime,
  metadata: { provider: runtime, auth },
  authorizationId: id,
})

/**
 * The product's own agent comes first and is filtered out of the runtimes, so it can't be listed
 * twice.
 */
export const agentTypeItems = (profiles: readonly AcpProfile[]) => [
  { value: TAVRO_AGENT_VALUE, label: 'Tavro' },
  ...botAgentRuntimeOptions(profiles)
    .filter(({ value }) => value !== TAVRO_AGENT_VALUE)
    .map(({ value, label }) => ({ value, label })),
]

/**
 * The value and the catalog name are spelled differently: `group_only` gets its title from
 * `bots.aclPresets.groupOnly.title`.
 */
const aclPreset = (value: string, name: string) => ({
  value,
  titleKey: `bots.aclPresets.${name}.title`,
  descriptionKey: `bots.aclPresets.${name}.description`,
})

export const defaultAclPreset = 'allow_all'
export const aclPresetOptions = [
  aclPreset(defaultAclPreset, 'allowAll'),
  aclPreset('private_only', 'privateOnly'),
  aclPreset('group_only', 'groupOnly'),
  aclPreset('group_and_thread_only', 'groupAndThreadOnly'),
  aclPreset('deny_all', 'denyAll'),
]

export const CAT_NAME_PRESETS = ['Neko', 'Tama', 'Nyanko', 'Mimi', 'Miao', 'Kitty'] as const

/**
 * Leaves out the current name, so that drawing again always changes it. With "Neko" five names
 * remain, and a random 0.99 gives index 4, "Kitty". A name that isn't a preset leaves all six to
 * draw from. The list is never empty, so the fallback only satisfies the type of an indexed read.
 */
export function randomCatName(current = ''): string {
  const others = CAT_NAME_PRESETS.filter((name) => name !== current.trim())
  return others[Math.floor(Math.random() * others.length)] ?? CAT_NAME_PRESETS[0]
}
