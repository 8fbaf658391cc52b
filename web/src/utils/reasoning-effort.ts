/** Reasoning efforts: their labels, and which of them a model offers. */
import type { ModelReasoningOptions } from '@tavro/sdk'
import type { Translate } from './translate'

export const REASONING_EFFORT_DISABLE = 'disable'
/** Older stored values and the platform's default spell "off" this way. */
export const REASONING_EFFORT_LEGACY_OFF = 'none'

export interface EffortOption {
  value: string
  label: string
  description?: string
}

type Options = ModelReasoningOptions | null | undefined

/** Catalog keys. */
export const EFFORT_LABELS: Record<string, string> = {
  disable: 'chat.reasoningOff',
  none: 'chat.reasoningOff',
  enabled: 'chat.reasoningOn',
  minimal: 'chat.reasoningMinimal',
  low: 'chat.reasoningLow',
  medium: 'chat.reasoningMedium',
  high: 'chat.reasoningHigh',
  xhigh: 'chat.reasoningXHigh',
  max: 'chat.reasoningMax',
}

/** The opacity of the light bulb beside an effort. */
export const EFFORT_OPACITY: Record<string, number> = {
  disable: 0.1,
  none: 0.1,
  enabled: 1,
  minimal: 0.25,
  low: 0.4,
  medium: 0.6,
  high: 0.8,
  xhigh: 0.92,
  max: 1,
}

/** The label of an effort. One that this client doesn't know is shown as the server spells it. */
export function effortLabel(effort: string, t: Translate): string {
  const key = Object.hasOwn(EFFORT_LABELS, effort) ? EFFORT_LABELS[effort] : undefined
  return key ? t(key) : effort
}

/** The platform's default effort in the words of the forms; empty when it prescribes none. */
export function resolvePlatformDefaultChatEffort(effort: string | undefined): string {
  const given = effort?.trim() ?? ''
  return given === REASONING_EFFORT_LEGACY_OFF ? REASONING_EFFORT_DISABLE : given
}

export function selectableEfforts(options: Options): string[] {
  if (!options?.supported) return []
  return [...(options.can_disable ? [REASONING_EFFORT_DISABLE] : []), ...(options.efforts ?? [])]
}

export function defaultEffortSelection(options: Options): string {
  return options?.default_off && options.can_disable
    ? REASONING_EFFORT_DISABLE
    : (options?.default_effort ?? '')
}

/** What a stored effort becomes on this model. */
export function reconcileStoredEffort(stored: string, options: Options): string {
  if (!options?.supported) return ''
  const effort = stored === REASONING_EFFORT_LEGACY_OFF ? REASONING_EFFORT_DISABLE : stored
  const offered = selectableEfforts(options)
  if (offered.length === 0) return effort
  if (effort === REASONING_EFFORT_DISABLE)
    return options.can_disable ? effort : (options.default_effort ?? '')
  return offered.includes(effort) ? effort : defaultEffortSelection(options)
}

export const displayedEffort = (stored: string, options: Options) =>
  selectableEfforts(options).length > 0 ? reconcileStoredEffort(stored, options) : ''

/** The entries of an effort menu: the caller's own if it has any to give, else the model's. */
export function effortOptionsOf(
  custom: readonly EffortOption[] | undefined,
  options: Options,
  t: Translate,
): EffortOption[] {
  if (!custom) return selectableEfforts(options).map((value) => ({ value, label: effortLabel(value, t) }))
  return custom.map(({ value, label, description }) => ({
    value: value.trim(),
    label: label.trim() || value.trim(),
    description: description?.trim() || undefined,
  }))
}
