/** Converts a model's stored `config` to the two forms in which it is edited, and back. */
import type { ModelConfig, ModelReasoningConfig } from '@tavro/sdk'
import { finiteNumber, isAmount } from './records'

/**
 * The order counts: `inKnownOrder` stores the chosen modalities in the order of this list.
 */
export const INPUT_MODALITIES = ['text', 'image', 'audio', 'video', 'pdf']
export const OUTPUT_MODALITIES = ['text', 'image', 'audio']
/**
 * `buildReasoning` stores efforts in this order, and leaves out one that isn't listed here.
 */
export const REASONING_EFFORTS = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max']
export const REASONING_DIALECTS = ['tier', 'budget', 'toggle', 'adaptive']
export const REASONING_OFF_SUPPORT = ['accepted', 'low_effort_only', 'rejected']
export const REASONING_REPLAY_FIELDS = ['reasoning_content', 'reasoning_details', 'reasoning']

/** The keys of the format before version 2. */
const LEGACY_CONFIG_KEYS = [
  'compatibilities',
  'reasoning_efforts',
  'thinking_mode',
  'reasoning_dialect',
  'reasoning_off_support',
  'reasoning_default_on',
  'thinking_budget_min',
  'thinking_budget_max',
]

export interface CapabilityForm {
  input: string[]
  output: string[]
  toolCall: boolean
  structuredOutput: boolean
}

/** An empty text means "not stated". */
export interface ReasoningForm {
  enabled: boolean
  efforts: string[]
  toggle: boolean
  dialect: string
  off: string
  defaultEnabled: 'on' | 'off' | ''
  defaultEffort: string
  /**
   * NaN while the typed text can't be read; `reasoningBudgetError` reports it.
   */
  budgetMin?: number
  budgetMax?: number
  replayField: string
  /**
   * Counts only together with `replayField`: without a field the whole `replay` part is left out.
   */
  replayRequired: boolean
}

type Stored = ModelConfig | null | undefined

/** The fields without those that are undefined; undefined when none is left. */
function stated<Fields extends object>(fields: Fields): Fields | undefined {
  // Only undefined is dropped. False, 0 and an empty text stay, so callers turn those into
  // undefined themselves where they mean "not stated".
  const entries = Object.entries(fields).filter(([, value]) => value !== undefined)
  return entries.length > 0 ? (Object.fromEntries(entries) as Fields) : undefined
}

/**
 * Gives a new object, which is empty for a missing config; the stored one isn't changed.
 */
export const withoutLegacyKeys = (config: Stored): ModelConfig =>
  Object.fromEntries(Object.entries(config ?? {}).filter(([key]) => !LEGACY_CONFIG_KEYS.includes(key)))

/**
 * The lists are copied, so that editing the form doesn't change the stored config. A config that
 * names no modalities reads as text in and text out.
 */
export const capabilityFormFrom = (config: Stored): CapabilityForm => ({
  input: [...(config?.modalities?.input ?? ['text'])],
  output: [...(config?.modalities?.output ?? ['text'])],
  toolCall: Boolean(config?.tool_call),
  structuredOutput: Boolean(config?.structured_output),
})

/**
 * Without stored reasoning the form is off, but low, medium and high are already chosen for when
 * it is turned on. Stored reasoning without efforts gives an empty list instead, so that saving it
 * again doesn't add any.
 */
export function reasoningFormFrom(config: Stored): ReasoningForm {
  const reasoning = config?.reasoning
  // Three states: true, false and not stated. The last becomes an empty text, which
  // `buildReasoning` leaves out again.
  const onByDefault = reasoning?.default?.enabled
  return {
    enabled: Boolean(reasoning),
    efforts: reasoning ? [...(reasoning.efforts ?? [])] : ['low', 'medium', 'high'],
    toggle: Boolean(reasoning?.toggle),
    dialect: reasoning?.dialect ?? '',
    off: reasoning?.off ?? '',
    defaultEnabled: onByDefault === true ? 'on' : onByDefault === false ? 'off' : '',
    defaultEffort: reasoning?.default?.effort ?? '',
    budgetMin: reasoning?.budget?.min,
    budgetMax: reasoning?.budget?.max,
    replayField: reasoning?.replay?.field ?? '',
    replayRequired: Boolean(reasoning?.replay?.required),
  }
}

/** The default budget has no field in the form: the stored one is passed through. */
export function buildReasoning(
  form: ReasoningForm,
  defaultBudget?: number,
): ModelReasoningConfig | undefined {
  if (!form.enabled) return undefined
  // Filtering the known list puts the efforts in order: a form with "high" and "low" gives "low",
  // "high".
  const efforts = REASONING_EFFORTS.filter((effort) => form.efforts.includes(effort))
  const reasoning = stated({
    efforts: efforts.length > 0 ? efforts : undefined,
    toggle: form.toggle || undefined,
    dialect: form.dialect || undefined,
    off: form.off || undefined,
    budget: stated({
      min: isAmount(form.budgetMin) ? form.budgetMin : undefined,
      max: isAmount(form.budgetMax) ? form.budgetMax : undefined,
    }),
    default: stated({
      enabled: form.defaultEnabled ? form.defaultEnabled === 'on' : undefined,
      effort: efforts.find((effort) => effort === form.defaultEffort),
      budget: defaultBudget,
    }),
    replay: form.replayField
      ? stated({ field: form.replayField, required: form.replayRequired || undefined })
      : undefined,
  })
  // Reasoning that is on with no details must stay an object: `reasoningFormFrom` reads `{}` as
  // enabled, and undefined as off.
  return reasoning ?? {}
}

/**
 * Known names come first, each once and in the known order, then the unknown ones as they were
 * chosen. With "text" and "image" known, "text", "x", "image", "text" becomes "text", "image",
 * "x".
 */
const inKnownOrder = (known: string[], chosen: string[]) => [
  ...known.filter((name) => chosen.includes(name)),
  ...chosen.filter((name) => !known.includes(name)),
]

/**
 * What `buildModelConfig` needs from the editor. A number that is 0 or NaN is left out of the
 * config, just like a missing one.
 */
export interface ModelConfigInput {
  type: string
  description?: string
  dimensions?: number
  contextWindow?: number
  maxOutputTokens?: number
  capabilities: CapabilityForm
  reasoning: ReasoningForm
  /** The stored config when editing: keys that the forms don't know are kept. */
  existing?: ModelConfig
}

/**
 * Starts from the stored config without its legacy keys, clears every field that the forms own,
 * and then sets those that suit the type. `stated` drops what is still undefined at the end, so a
 * field emptied in the form disappears instead of keeping its stored value.
 */
export function buildModelConfig(input: ModelConfigInput): ModelConfig {
  const { capabilities, existing } = input
  const description = input.description?.trim() ?? ''
  // When editing, an emptied description is stored as an empty text, which `stated` keeps; a new
  // model without one gets no such key.
  const common: ModelConfig = {
    ...withoutLegacyKeys(existing),
    schema_version: 2,
    description: existing ? description : description || undefined,
    dimensions: undefined,
    modalities: undefined,
    tool_call: undefined,
    structured_output: undefined,
    context_window: undefined,
    max_output_tokens: undefined,
    reasoning: undefined,
  }
  // An embedding model keeps none of the chat fields, and any other type loses `dimensions`, so
  // changing the type leaves nothing behind. The result is never undefined, since `schema_version`
  // is always stated.
  if (input.type === 'embedding') return stated({ ...common, dimensions: input.dimensions || undefined })!
  return stated({
    ...common,
    modalities: {
      input: inKnownOrder(INPUT_MODALITIES, ['text', ...capabilities.input]),
      output: inKnownOrder(OUTPUT_MODALITIES, capabilities.output),
    },
    tool_call: capabilities.toolCall || undefined,
    structured_output: capabilities.structuredOutput || undefined,
    context_window: input.contextWindow || undefined,
    max_output_tokens: input.maxOutputTokens || undefined,
    reasoning: buildReasoning(input.reasoning, existing?.reasoning?.default?.budget),
  })!
}

/** A cleared input removes the limit; one without a readable value keeps the stored limit. */
export function resolveEditedOptionalNumber(raw: unknown, fallback?: number): number | undefined {
  // A blank text must be caught before the conversion, since `Number('')` is 0 and would become a
  // limit of zero.
  if (raw === null || (typeof raw === 'string' && raw.trim() === '')) return undefined
  const value = typeof raw === 'string' ? Number(raw) : raw
  return finiteNumber(value) ?? fallback
}

/**
 * Names the message to show: "max" for an unusable maximum, "range" for an unusable minimum or one
 * above the maximum, undefined when the budget can be saved.
 */
export function reasoningBudgetError({ enabled, budgetMin, budgetMax }: ReasoningForm) {
  if (!enabled) return undefined
  // NaN stands for a typed text that can't be read.
  if (Number.isNaN(budgetMax)) return 'max'
  if (Number.isNaN(budgetMin)) return 'range'
  // Without a finite maximum there is nothing to compare the minimum with.
  if (budgetMax === undefined || !Number.isFinite(budgetMax)) return undefined
  if (budgetMax <= 0) return 'max'
  // Equal bounds are allowed.
  return isAmount(budgetMin) && budgetMin > budgetMax ? 'range' : undefined
}

/** Whether the model always reasons, so that the chat has no control for it. */
export const reasoningIsUncontrollable = (form: ReasoningForm) =>
  form.enabled &&
  !form.toggle &&
  form.efforts.length === 0 &&
  !isAmount(form.budgetMin) &&
  !isAmount(form.budgetMax)
