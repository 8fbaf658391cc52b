/*
 * Turns the lifecycle records of a session into rows for a dialog. The exported function puts the
 * turns in time order, and the mapper then merges the figures of each snapshot with the tables of
 * badges and reasons. Absent snapshots and counts get defaults, so a turn with little data still
 * gives a row. The tables hold catalog keys, not words, so translation is left to the caller.
 */
import type { ContextLifecycleTurn } from '@tavro/sdk'
import { computeContextComposition, groupContextCategories, positive } from './context-composition'

/** The badges of turns that did not go as planned. Other statuses have none. */
const STATUS_BADGES = new Map<string | undefined, { key: string; variant: 'warning' | 'destructive' }>([
  ['fallback', { key: 'chat.lifecycle.statusFallback', variant: 'warning' }],
  ['failed_budget', { key: 'chat.lifecycle.statusFailedBudget', variant: 'destructive' }],
  ['failed_provider', { key: 'chat.lifecycle.statusFailedProvider', variant: 'destructive' }],
  ['aborted', { key: 'chat.lifecycle.statusAborted', variant: 'destructive' }],
])

/**
 * A reason that is not listed here keeps its own name and count in the row, but is worded with the
 * key for other reasons.
 */
const REASON_KEYS = new Map([
  ['history_budget', 'chat.lifecycle.reasonHistoryBudget'],
  ['system_budget', 'chat.lifecycle.reasonSystemBudget'],
  ['protected_context_overflow', 'chat.lifecycle.reasonProtectedOverflow'],
  ['summary_coverage', 'chat.lifecycle.reasonSummaryCoverage'],
  ['budget', 'chat.lifecycle.reasonBudget'],
])

export type LifecycleTurnView = ReturnType<typeof viewOf>

function viewOf(
  { run_id, assistant_message_id, created_at, status, snapshot }: ContextLifecycleTurn,
  index: number,
) {
  const composition = computeContextComposition(snapshot)
  // The computed composition wins over the snapshot's own estimate, and 0 stands for neither.
  const tokens = composition?.totalTokens ?? snapshot?.counts?.token_estimate ?? 0
  // Without a window the percent stays empty too. It is not capped: 150 tokens in a window of 100
  // give 150.
  const window = positive(snapshot?.budget_plan?.window)
  const { dropped = 0, trimmed = 0, drop_reasons, drop_reason_tokens } = snapshot?.selection ?? {}
  return {
    key: run_id || assistant_message_id || String(index),
    createdAt: created_at ?? '',
    model: snapshot?.model ?? '',
    badge: STATUS_BADGES.get(status),
    window,
    tokens,
    percent: window && (tokens / window) * 100,
    groups: groupContextCategories(composition?.categories),
    dropped,
    droppedTokens:
      drop_reason_tokens && Object.values(drop_reason_tokens).reduce((sum, part) => sum + part, 0),
    trimmed,
    reasons: Object.entries(drop_reasons ?? {})
      .filter(([, count]) => count > 0)
      .map(([reason, count]) => ({
        reason,
        count,
        key: REASON_KEYS.get(reason) ?? 'chat.lifecycle.reasonOther',
      })),
  }
}

/** The turns as the dialog shows them, oldest first. */
export function lifecycleTurnViews(turns: readonly ContextLifecycleTurn[] = []): LifecycleTurnView[] {
  const timeOf = (turn: ContextLifecycleTurn) => Date.parse(turn.created_at ?? '') || 0
  // The copy made by toReversed keeps the sort away from the caller's array. The sort is stable,
  // so turns of equal time, undated ones included, come out in reverse of the order given.
  return turns
    .toReversed()
    .sort((a, b) => timeOf(a) - timeOf(b))
    .map(viewOf)
}
