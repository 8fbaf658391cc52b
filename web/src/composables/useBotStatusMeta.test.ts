/*
 * Checks which label and tone the state of a bot gives, using the real message catalog.
 */
import { expect, it } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { useBotStatusMeta } from './useBotStatusMeta'

// The rows fix the order of precedence: creating and failed win over issues, and issues over
// active. Without a count the label is general, and a missing bot counts as inactive.
it.each([
  [{ status: 'creating', check_state: 'issue' }, 'Creating', 'secondary'],
  [{ status: 'failed', check_state: 'issue' }, 'Create failed', 'destructive'],
  [{ is_active: true, check_state: 'issue', check_issue_count: 3 }, '3 issues', 'destructive'],
  [{ check_state: 'issue', check_issue_count: 1 }, '1 issue', 'destructive'],
  [{ check_state: 'issue' }, 'Has issues', 'destructive'],
  [{ is_active: true }, 'Active', 'default'],
  [undefined, 'Inactive', 'secondary'],
] as const)('tells the state of %j', async (bot, label, tone) => {
  await i18nReady
  const { statusLabel, statusVariant } = useBotStatusMeta(bot, i18n.global.t)
  expect([statusLabel.value, statusVariant.value]).toEqual([label, tone])
})
