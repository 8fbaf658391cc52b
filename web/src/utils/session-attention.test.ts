/*
 * Checks three things about sessions that need attention: the address that opens one, who can see
 * it as unread, and which of several needs decides the badge.
 */
import { expect, it } from 'vitest'
import {
  attentionBadgeVariant,
  attentionFocusOf,
  canHoldUnread,
  mostUrgentKind,
  sessionAttentionPath,
} from './session-attention'

// The slash in the bot's id becomes %2F, so the id stays one path segment. A false notice or an
// empty schedule id adds no parameter.
it.each([
  [undefined, '/bot/b%2F1?session=s1'],
  [{ notice: true, scheduleId: 'r1' }, '/bot/b%2F1?session=s1&notice=1&schedule=r1'],
  [{ notice: false, scheduleId: '' }, '/bot/b%2F1?session=s1'],
  [attentionFocusOf({ kind: 'needs_input', scheduleId: 'r1' }), '/bot/b%2F1?session=s1&schedule=r1'],
  [attentionFocusOf({ kind: 'update' }), '/bot/b%2F1?session=s1&notice=1'],
])('leads to a session with the focus %o', (focus, path) => {
  expect(sessionAttentionPath('b/1', 's1', focus)).toBe(path)
})

const mine = { created_by_user_id: 'me', type: 'acp_agent', channel_type: 'local' }
// In the last row both ids are undefined and would compare as equal, so a missing user has to be
// refused first.
it.each([
  ['an own one', mine, 'me', true],
  ['one without a channel', { ...mine, channel_type: '' }, 'me', true],
  ['one of a messaging channel', { ...mine, channel_type: 'slack' }, 'me', false],
  ['a discussion', { ...mine, type: 'discuss' }, 'me', false],
  ["another member's", mine, 'you', false],
  ["nobody's", { type: 'chat' }, undefined, false],
])('knows whether a session can be unread: %s', (_name, session, userId, answer) => {
  expect(canHoldUnread(session, userId)).toBe(answer)
})

// Failed ranks 3 and needs_input 2, while update and reply share 1, so there the first is kept.
it('finds the most urgent need, and of equal ones the first', () => {
  expect(mostUrgentKind(['reply', 'needs_input', 'failed', 'marked'])).toBe('failed')
  expect(mostUrgentKind(['update', 'reply'])).toBe('update')
  expect(mostUrgentKind([])).toBe(null)
  expect(attentionBadgeVariant([])).toBe('brand')
  expect(attentionBadgeVariant(['reply', 'needs_input'])).toBe('warning')
})
