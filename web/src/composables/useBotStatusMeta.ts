/*
 * Derives a bot's badge from its record in computed steps, so the text and the tone follow each
 * change of the given ref or getter. The flags feed both results, and in both a pending or failed
 * lifecycle comes before a found issue, which comes before active or inactive. A missing bot
 * counts as an empty record and reads as inactive.
 */
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import type { BotRecord } from '@/store/chat/types'
import type { Translate } from '@/utils/translate'

type BotState = Partial<Pick<BotRecord, 'status' | 'is_active' | 'check_state' | 'check_issue_count'>>
const LIFECYCLE_LABELS = new Map([
  ['creating', 'bots.lifecycle.creating'],
  ['deleting', 'bots.lifecycle.deleting'],
  ['failed', 'bots.lifecycle.createFailed'],
])

/** The text and the tone of a bot's status badge. */
export function useBotStatusMeta(bot: MaybeRefOrGetter<BotState | null | undefined>, t: Translate) {
  const state = computed(() => toValue(bot) ?? {})
  const isPending = computed(() => state.value.status === 'creating' || state.value.status === 'deleting')
  const isFailed = computed(() => state.value.status === 'failed')
  const hasIssue = computed(() => state.value.check_state === 'issue')

  const issueTitle = computed(() => {
    const count = Number(state.value.check_issue_count ?? 0)
    return t(count > 0 ? 'bots.checks.issueCount' : 'bots.checks.hasIssue', { count })
  })
  // A bot that is being deleted and also has 2 issues reads as deleting, in the secondary tone;
  // once no lifecycle text applies, the issues show.
  const statusLabel = computed(() => {
    const lifecycle = LIFECYCLE_LABELS.get(state.value.status ?? '')
    if (lifecycle) return t(lifecycle, {})
    if (hasIssue.value) return issueTitle.value
    return t(state.value.is_active ? 'bots.active' : 'bots.inactive', {})
  })
  const statusVariant = computed<'default' | 'secondary' | 'destructive'>(() => {
    if (isPending.value) return 'secondary'
    if (isFailed.value || hasIssue.value) return 'destructive'
    return state.value.is_active ? 'default' : 'secondary'
  })

  return { isPending, isFailed, hasIssue, issueTitle, statusLabel, statusVariant }
}
