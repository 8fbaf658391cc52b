/** What fills a model's context, folded into three groups that people can tell apart. */
import type { ContextPieces, ContextUsage } from '@tavro/sdk'
import { clamp } from '@vueuse/core'
import { formatTokenCount } from '@/utils/token-usage'

/**
 * The order here is the order of the categories in a composition. "other" takes whatever kind
 * isn't mapped below, so new kinds still count towards the total.
 */
export const CONTEXT_CATEGORY_IDS = [
  'system',
  'rules',
  'tools',
  'skills',
  'memory',
  'summary',
  'conversation',
  'other',
] as const
/**
 * Also the order in which the groups' colours follow each other in the waffle.
 */
const GROUP_ORDER = ['instructions', 'tools', 'conversation'] as const

type CategoryId = (typeof CONTEXT_CATEGORY_IDS)[number]
type GroupId = (typeof GROUP_ORDER)[number]

/**
 * Holds only categories with tokens, and the total is their sum.
 */
export interface ContextComposition {
  categories: { id: CategoryId; tokens: number }[]
  totalTokens: number
}

export interface ContextGroup {
  id: GroupId
  tokens: number
  colorClass: string
}

/**
 * Undefined is allowed as a key type so that a piece without a kind can be looked up too; it finds
 * nothing and becomes "other".
 */
const KIND_CATEGORY = new Map<string | undefined, CategoryId>([
  ['system_prompt', 'system'],
  ['system_policy', 'system'],
  ['bot_identity', 'system'],
  ['platform_identity', 'system'],
  ['workspace_instruction', 'rules'],
  ['tool_usage', 'tools'],
  ['skills_catalog', 'skills'],
  ['memory_recall', 'memory'],
  ['conversation_summary', 'summary'],
  ['conversation_event', 'conversation'],
  ['current_user_message', 'conversation'],
  ['attachment_ref', 'conversation'],
  ['native_image', 'conversation'],
  ['runtime_context', 'conversation'],
])

/**
 * The record type demands a group for every category, so a category added above doesn't compile
 * until it has one here.
 */
const GROUP_OF: Record<CategoryId, GroupId> = {
  system: 'instructions',
  rules: 'instructions',
  tools: 'tools',
  skills: 'tools',
  memory: 'conversation',
  summary: 'conversation',
  conversation: 'conversation',
  other: 'conversation',
}

const GROUP_COLOR: Record<GroupId, string> = {
  instructions: 'bg-chart-2',
  tools: 'bg-chart-3',
  conversation: 'bg-chart-1',
}

/** From this share of the context window on, the numbers take a colour. */
export const WARNING_PERCENT = 70
const DANGER_PERCENT = 90
const TOTAL_CELLS = 100

const sumOf = (parts: readonly { tokens: number }[]) => parts.reduce((sum, { tokens }) => sum + tokens, 0)

/**
 * Turns zero, negative numbers, NaN and missing values into undefined, so that a chain of "??"
 * moves on to the next source.
 */
export const positive = (value: number | null | undefined) => (value && value > 0 ? value : undefined)

export const categoryForKind = (kind: string | undefined) => KIND_CATEGORY.get(kind) ?? 'other'

/**
 * Adds up the estimates by category. Tool definitions carry no kind that is looked at; they all
 * join the "tools" category, next to the pieces of kind "tool_usage". A missing estimate counts as
 * 0.
 */
export function computeContextComposition(usage: ContextPieces | undefined): ContextComposition | undefined {
  const pieces = [
    ...(usage?.breakdown ?? []).map((piece) => ({
      id: categoryForKind(piece.kind),
      tokens: piece.token_estimate ?? 0,
    })),
    ...(usage?.tool_defs ?? []).map((piece) => ({ id: 'tools', tokens: piece.token_estimate ?? 0 })),
  ]
  const categories = CONTEXT_CATEGORY_IDS.map((id) => ({
    id,
    tokens: sumOf(pieces.filter((piece) => piece.id === id)),
  })).filter(({ tokens }) => tokens > 0)
  // Undefined, and not an empty composition, when nothing has tokens, so callers can tell
  // "unknown" by one check.
  return categories.length > 0 ? { categories, totalTokens: sumOf(categories) } : undefined
}

export const groupContextCategories = (categories: ContextComposition['categories'] = []): ContextGroup[] =>
  GROUP_ORDER.map((id) => ({
    id,
    tokens: sumOf(categories.filter((category) => GROUP_OF[category.id] === id)),
    colorClass: GROUP_COLOR[id],
  })).filter(({ tokens }) => tokens > 0)

export function contextPressureToneClass(percent: number, kind: 'text' | 'bg'): string {
  // The higher limit is tested first, because 95 passes both limits and must get the danger
  // colour.
  if (percent >= DANGER_PERCENT) return kind === 'text' ? 'text-destructive' : 'bg-destructive'
  if (percent >= WARNING_PERCENT) return kind === 'text' ? 'text-warning-strong' : 'bg-warning'
  return kind === 'text' ? 'text-foreground' : 'bg-foreground'
}

/** "~12.0K / 200.0K"; the tilde marks an estimate. */
export function contextTokensLabel(
  { tokens, window, isEstimate }: { tokens: number; window?: number; isEstimate: boolean },
  t: (key: string, counts: Record<string, string>) => string,
): string {
  // A missing window is formatted as 0 only to fill the parameter; the text chosen then is the one
  // for no window.
  const counts = { used: formatTokenCount(tokens), window: formatTokenCount(window ?? 0) }
  if (window) return t(isEstimate ? 'chat.infoContextTokensEstimate' : 'chat.infoContextTokens', counts)
  return t(isEstimate ? 'chat.infoContextTokensEstimateNoWindow' : 'chat.infoContextTokensNoWindow', counts)
}

/** The colour of each of a hundred cells. */
export function waffleCells(percent: number, groups: readonly ContextGroup[]): string[] {
  // Any use above zero shows at least one cell: 0.3 rounds to 0 and is raised to 1. 250 is cut to
  // 100, and NaN fails the comparison and gives 0.
  const used = percent > 0 ? clamp(Math.round(percent), 1, TOTAL_CELLS) : 0
  // With fewer cells than groups, only the largest groups can have one. For 2 cells and sizes 2, 1
  // and 3, the groups of 3 and 2 stay.
  const largest = groups.toSorted((a, b) => b.tokens - a.tokens).slice(0, used)
  // Filtering the original list brings the kept groups back into their given order, which sorting
  // by size had changed.
  const kept = groups.filter((group) => largest.includes(group))
  // Without groups to share the cells, the used part takes the single colour of the pressure.
  const filled =
    sumOf(kept) > 0
      ? shareCells(used, kept)
      : Array<string>(used).fill(contextPressureToneClass(percent, 'bg'))
  return [...filled, ...Array<string>(TOTAL_CELLS - used).fill('bg-selected')]
}

/** Every group gets one cell; the others go by largest remainder. */
function shareCells(cells: number, groups: readonly ContextGroup[]): string[] {
  // Never negative, since the caller keeps at most as many groups as there are cells.
  const spare = cells - groups.length
  const shares = groups.map(({ tokens, colorClass }) => {
    // For 10 cells and sizes 600, 300 and 100, 7 are spare. The exact shares 4.2, 2.1 and 0.7 give
    // counts of 5, 3 and 1, and the one cell left goes to the remainder 0.7, which makes 5, 3 and
    // 2.
    const exact = (tokens * spare) / sumOf(groups)
    return { colorClass, count: 1 + Math.floor(exact), rest: exact % 1 }
  })
  const left = cells - shares.reduce((sum, { count }) => sum + count, 0)
  // Sorting copies the list but not the shares in it, so the counts raised here show up in the
  // original order below.
  for (const share of shares.toSorted((a, b) => b.rest - a.rest).slice(0, left)) share.count += 1
  return shares.flatMap(({ colorClass, count }) => Array<string>(count).fill(colorClass))
}

/**
 * Gathers what the context display needs. The window is the first positive one of the plan, the
 * usage and the fallback, so a plan with window 0 is passed over. The compaction mark needs both a
 * plan and enabled compaction, whereas compactionAvailable only needs compaction to be reported.
 */
export function resolveSessionContextView(
  usage: ContextUsage | undefined,
  { fallbackWindow }: { fallbackWindow?: number },
) {
  const composition = computeContextComposition(usage)
  const { budget_plan: plan, compaction } = usage ?? {}
  return {
    composition,
    estimatedTokens: composition?.totalTokens,
    contextWindow: positive(plan?.window) ?? positive(usage?.context_window) ?? positive(fallbackWindow),
    outputReserve: positive(plan?.output_reserve),
    autoCompactTokens: plan && compaction?.enabled ? positive(compaction.auto_tokens) : undefined,
    compactionAvailable: !!compaction,
  }
}
