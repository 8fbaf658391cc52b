/*
 * Checks the title and the handle of a session, which both fall back on the names in its route
 * metadata.
 */
import type { SessionSummary } from '@tavro/sdk'
import { expect, it } from 'vitest'
import { routeConversationLabel, sessionHandle, sessionTitle } from './session-titles'

// A blank conversation name is passed over, and the display name comes back trimmed.
it('names a conversation of another platform', () => {
  const route_metadata = { conversation_name: ' ', sender_display_name: ' Jette ', sender_username: 'jl' }
  expect(routeConversationLabel({ id: 's', route_metadata })).toBe('Jette')
  expect(routeConversationLabel({ id: 's' })).toBe('')
  expect(routeConversationLabel(null)).toBe('')
})

const route = { sender_display_name: 'Anna', sender_username: '@anna' }
it.each<[Partial<SessionSummary>, string, string]>([
  [{ title: ' Plan ' }, 'Plan', ''],
  [{ route_metadata: route }, 'Anna', ''],
  [{ route_metadata: route, channel_type: 'Telegram' }, 'Anna', '@anna'],
  [{ channel_type: 'slack', route_metadata: { conversation_name: 'ops' } }, 'ops', '@ops'],
  [{ channel_type: 'slack' }, '', ''],
])('names the session %j', (session, title, handle) => {
  expect(sessionTitle({ id: 's', ...session })).toBe(title)
  expect(sessionHandle({ id: 's', ...session })).toBe(handle)
})
