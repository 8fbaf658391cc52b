/** The agents that the server can launch over ACP, and the form in which one of them is set up. */
import type { AcpManagedField, AcpProfile, BotAgent, BotAgentMetadata } from '@tavro/sdk'
import { normalizeAgentID } from './bot-agent-runtimes'
import { randomUUID } from './random-uuid'
import { asRecord, asText, trimmedText } from './records'

export type ACPProfile = AcpProfile
export type ACPManagedField = AcpManagedField

export interface ACPAgentForm {
  setup_mode: string
  /** By normalised field id. */
  managed: Record<string, string>
}

type MaybeProfile = ACPProfile | null | undefined

export const ACP_NO_PROJECT_ROOT = '/data/.tavro/acp-work/no-project'

export const createACPNoProjectPath = () => `${ACP_NO_PROJECT_ROOT}/${randomUUID()}`

export const findACPProfile = (profiles: readonly ACPProfile[], provider: string) =>
  profiles.find(({ id }) => normalizeAgentID(id) === provider)

export function normalizeSetupMode(mode: unknown, managed: Record<string, unknown> = {}): string {
  const name = normalizeAgentID(mode)
  if (name !== 'managed') return name || 'api_key'
  // Older records said "managed" and kept the real mode among their values.
  return ['provider_oauth', 'oauth'].includes(normalizeAgentID(managed.auth_type)) ? 'oauth' : 'api_key'
}

const listedModes = (profile: MaybeProfile) =>
  (profile?.setup_modes ?? []).map(normalizeAgentID).filter(Boolean)

export const defaultSetupMode = (profile: MaybeProfile) => normalizeSetupMode(listedModes(profile)[0])

export function profileSupportsSetupMode(profile: MaybeProfile, mode: string): boolean {
  const modes = listedModes(profile)
  return modes.length === 0 || modes.includes(mode)
}

export function fieldsFromProfile(
  profile: MaybeProfile,
  source: Record<string, unknown>,
): Record<string, string> {
  const ids = (profile?.managed_fields ?? []).map(({ id }) => normalizeAgentID(id)).filter(Boolean)
  return Object.fromEntries(ids.map((id) => [id, asText(source[id])]))
}

export const readACPAgentForm = (
  agent: BotAgent | null | undefined,
  profile: MaybeProfile,
): ACPAgentForm => ({
  setup_mode: defaultSetupMode(profile),
  managed: fieldsFromProfile(profile, asRecord(agent?.metadata?.managed)),
})

/** The whole metadata to save: an update replaces the record, so the other keys have to be in it. */
export const withACPAgentForm = (
  agent: BotAgent | null | undefined,
  form: ACPAgentForm,
): BotAgentMetadata => ({
  ...asRecord(agent?.metadata),
  managed: { ...form.managed },
})

export function findMissingRequiredManagedField(
  profile: MaybeProfile,
  managed: Record<string, unknown>,
  setupMode: string,
): ACPManagedField | null {
  if (!profile) return null
  const mode = normalizeSetupMode(setupMode, managed)
  if (!profileSupportsSetupMode(profile, mode)) {
    return { id: 'setup_mode', label: 'Setup', type: 'text', required: true }
  }
  if (mode === 'self') return null
  const isMissing = (field: ACPManagedField) => {
    const id = normalizeAgentID(field.id)
    return id && field.required && !trimmedText(managed[id])
  }
  return profile.managed_fields?.find(isMissing) ?? null
}

export function isACPAgentConfigured(agent: BotAgent | null | undefined, profile: MaybeProfile): boolean {
  const { managed, setup_mode } = readACPAgentForm(agent, profile)
  return !!profile && !findMissingRequiredManagedField(profile, managed, setup_mode)
}

/** Labels of the generic profile's fields. The catalogs name those of no other profile. */
const GENERIC_FIELD_LABELS = new Map([
  ['command', 'bots.settings.acpCommand'],
  ['arguments', 'bots.settings.acpArguments'],
])

const genericLabelKey = (profile: ACPProfile, field: ACPManagedField) =>
  normalizeAgentID(profile.id) === 'acp' ? GENERIC_FIELD_LABELS.get(normalizeAgentID(field.id)) : undefined

export const acpInputType = (type: string | undefined) =>
  type === 'password' || type === 'url' ? type : 'text'

export const acpManagedFieldAutocomplete = ({ type }: ACPManagedField) =>
  type === 'password' ? 'new-password' : 'off'

export const acpManagedFieldHelp = (profile: ACPProfile, field: ACPManagedField) =>
  genericLabelKey(profile, field) ? '' : (field.help ?? '')

export function acpManagedFieldLabel(
  profile: ACPProfile,
  field: ACPManagedField,
  translate: (key: string) => string,
) {
  const key = genericLabelKey(profile, field)
  return key ? translate(key) : field.label || field.id || ''
}

export const acpManagedFieldName = (profile: ACPProfile, field: ACPManagedField) =>
  `acp-${normalizeAgentID(profile.id) || 'agent'}-${normalizeAgentID(field.id) || 'field'}`
