/** A workspace target's approval policy: its defaults, the forms in which servers store it, and rules as text. */
import type { ExecPolicy, FilePolicy, ToolApprovalConfig, ToolApprovalMode } from '@tavro/sdk'
import { oneOf } from '@/utils/one-of'
import { asRecord, type Edits, isSameJson, plainCopy, withEdits } from '@/utils/records'

/** From the most lenient to the strictest. */
export const TOOL_APPROVAL_MODES = ['allow', 'ask', 'deny'] as const
export const APPROVAL_TOOLS = ['read', 'write', 'exec'] as const
export const RULE_KINDS = ['bypass', 'force'] as const

export type ApprovalTool = (typeof APPROVAL_TOOLS)[number]
export type RuleKind = (typeof RULE_KINDS)[number]
type TargetKind = 'native' | 'remote'

const isMode = oneOf(TOOL_APPROVAL_MODES)
/**
 * `require_approval` follows from the mode and is true for 'ask' alone, so 'deny' has false just
 * like 'allow'. Setting both through this function keeps them in step.
 */
const modeFields = (mode: ToolApprovalMode) => ({ mode, require_approval: mode === 'ask' })

/**
 * A native target starts with approval off and, once it is on, asks before writing outside /data
 * and /tmp. A remote one starts with it on, but with every mode at 'allow' and no rules. Each call
 * builds new objects and lists.
 */
export function defaultToolApprovalConfig(kind: TargetKind = 'native'): ToolApprovalConfig {
  const isNative = kind === 'native'
  return {
    enabled: !isNative,
    read: { ...modeFields('allow'), bypass_globs: [], force_review_globs: [] },
    write: {
      ...modeFields(isNative ? 'ask' : 'allow'),
      bypass_globs: isNative ? ['/data/**', '/tmp/**'] : [],
      force_review_globs: [],
    },
    exec: { ...modeFields('allow'), bypass_commands: [], force_review_commands: [] },
  }
}

export const toolApprovalConfigsEqual = (one: ToolApprovalConfig, other: ToolApprovalConfig) =>
  isSameJson(one, other)

/**
 * The first usable source wins. With an effective 'deny', a stored `require_approval: true`
 * without a mode gives 'deny', not 'ask'. The fallback is reached only if the flag is no boolean
 * either.
 */
function normalizeMode(
  stored: unknown,
  effective: unknown,
  requireApproval: unknown,
  fallback: ToolApprovalMode,
): ToolApprovalMode {
  if (isMode(stored)) return stored
  if (isMode(effective)) return effective
  if (typeof requireApproval !== 'boolean') return fallback
  return requireApproval ? 'ask' : 'allow'
}

/**
 * An empty array is kept, since it means that the rules were removed; only a value that is no
 * array takes the defaults, as a copy. Items that are not text are dropped.
 */
const normalizeStringList = (raw: unknown, fallback: string[]): string[] =>
  Array.isArray(raw) ? raw.filter((item) => typeof item === 'string') : [...fallback]

/**
 * Builds the policy from the known fields alone, so other stored fields are lost, and the flag is
 * written anew from the mode.
 */
function normalizeFilePolicy(raw: unknown, fallback: FilePolicy, effective: unknown): FilePolicy {
  const stored = asRecord(raw)
  return {
    ...modeFields(normalizeMode(stored.mode, effective, stored.require_approval, fallback.mode)),
    bypass_globs: normalizeStringList(stored.bypass_globs, fallback.bypass_globs),
    force_review_globs: normalizeStringList(stored.force_review_globs, fallback.force_review_globs),
  }
}

/**
 * Works like the file policy, but its rules are commands instead of globs.
 */
function normalizeExecPolicy(raw: unknown, fallback: ExecPolicy, effective: unknown): ExecPolicy {
  const stored = asRecord(raw)
  return {
    ...modeFields(normalizeMode(stored.mode, effective, stored.require_approval, fallback.mode)),
    bypass_commands: normalizeStringList(stored.bypass_commands, fallback.bypass_commands),
    force_review_commands: normalizeStringList(stored.force_review_commands, fallback.force_review_commands),
  }
}

/**
 * A rule that occurs twice stays at its first place.
 */
const mergeStringLists = (...lists: string[][]) => [...new Set(lists.flat())]

/**
 * Compares positions in TOOL_APPROVAL_MODES, so reordering that list would change which mode wins.
 */
const stricterMode = (one: ToolApprovalMode, other: ToolApprovalMode) =>
  TOOL_APPROVAL_MODES.indexOf(one) >= TOOL_APPROVAL_MODES.indexOf(other) ? one : other

const mergeFilePolicies = (base: FilePolicy, legacy: FilePolicy): FilePolicy => ({
  ...modeFields(stricterMode(base.mode, legacy.mode)),
  bypass_globs: mergeStringLists(base.bypass_globs, legacy.bypass_globs),
  force_review_globs: mergeStringLists(base.force_review_globs, legacy.force_review_globs),
})

/**
 * Accepts anything, null included, and returns a complete policy. Normalizing its result again
 * without effective modes changes nothing.
 */
export function normalizeToolApprovalConfig(
  raw: unknown,
  effective: Partial<Record<ApprovalTool, string>> = {},
  kind: TargetKind = 'native',
): ToolApprovalConfig {
  const stored = asRecord(raw)
  const defaults = defaultToolApprovalConfig(kind)
  // The older edit policy is read with the same defaults and effective mode as write, so both are
  // complete before they are merged.
  const writePolicy = (policy: unknown) => normalizeFilePolicy(policy, defaults.write, effective.write)
  const write = writePolicy(stored.write)
  return {
    enabled: typeof stored.enabled === 'boolean' ? stored.enabled : defaults.enabled,
    read: normalizeFilePolicy(stored.read, defaults.read, effective.read),
    // Editing was once a tool of its own; the write tool covers it now.
    write: stored.edit ? mergeFilePolicies(write, writePolicy(stored.edit)) : write,
    exec: normalizeExecPolicy(stored.exec, defaults.exec, effective.exec),
  }
}

/** Lines and commas separate rules. A line that is one of `stored` stays whole, like "/data/{a,b}/**". */
export function parseToolApprovalRules(text: string, stored: readonly string[] = []): string[] {
  const known = new Set(stored.map((rule) => rule.trim()))
  return text
    .split('\n')
    .flatMap((line) => (known.has(line.trim()) ? line : line.split(',')))
    .map((rule) => rule.trim())
    .filter(Boolean)
}

/**
 * Undone by `parseToolApprovalRules`, which needs the same rules as `stored` to keep those with
 * commas whole.
 */
export const formatToolApprovalRules = (rules: readonly string[]) => rules.join('\n')

/**
 * File tools and exec name their lists differently; these two tables let callers speak of 'bypass'
 * and 'force' for either.
 */
const COMMAND_LISTS = { bypass: 'bypass_commands', force: 'force_review_commands' } as const
const GLOB_LISTS = { bypass: 'bypass_globs', force: 'force_review_globs' } as const

/**
 * Returns the list of the policy itself, not a copy, so change it through `withRules`.
 */
export const rulesOf = (config: ToolApprovalConfig, tool: ApprovalTool, kind: RuleKind) =>
  tool === 'exec' ? config.exec[COMMAND_LISTS[kind]] : config[tool][GLOB_LISTS[kind]]

/**
 * Changes a copy, so the given policy can still serve as the former state when edits are compared.
 * The list in `rules` itself goes into the result.
 */
export function withRules(config: ToolApprovalConfig, tool: ApprovalTool, kind: RuleKind, rules: string[]) {
  const next = plainCopy(config)
  if (tool === 'exec') next.exec[COMMAND_LISTS[kind]] = rules
  else next[tool][GLOB_LISTS[kind]] = rules
  return next
}

export function withMode(config: ToolApprovalConfig, tool: ApprovalTool, mode: ToolApprovalMode) {
  const next = plainCopy(config)
  // Replaces the mode and its flag together and leaves the tool's rules alone.
  Object.assign(next[tool], modeFields(mode))
  return next
}

/** What is stored by now, with what was edited. */
export const withPolicyEdits = (stored: ToolApprovalConfig, edits: Edits<ToolApprovalConfig>) =>
  // Each mode decides anew whether it asks: both may have been changed, and not by the same person.
  normalizeToolApprovalConfig(withEdits(stored, edits))

/** The rules of one policy, with the switch and the modes of the other. */
export const withModesOf = (config: ToolApprovalConfig, other: ToolApprovalConfig) =>
  APPROVAL_TOOLS.reduce((next, tool) => withMode(next, tool, other[tool].mode), {
    ...config,
    enabled: other.enabled,
  })
