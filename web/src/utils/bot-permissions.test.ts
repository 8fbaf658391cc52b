/*
 * Checks how a permission list is expanded, and what an empty one allows.
 */
import { expect, it } from 'vitest'
import { canManageBotPermissions, expandBotPermissions, hasBotPermission } from './bot-permissions'

it.each([
  [undefined, []],
  [['manage'], ['chat', 'workspace_read', 'workspace_write', 'workspace_exec', 'manage']],
  [
    ['workspace_write', 'fly', 'chat', 'chat'],
    ['chat', 'workspace_read', 'workspace_write'],
  ],
  [['workspace_exec'], ['workspace_exec']],
])('reads %j as %j', (permissions, expanded) => {
  // Results follow the fixed order, without unknown names or duplicates; writing brings reading
  // along, but executing brings nothing.
  expect(expandBotPermissions(permissions)).toEqual(expanded)
})

it('leaves only managing open while the list is missing', () => {
  expect(hasBotPermission([], 'chat')).toBe(false)
  expect(canManageBotPermissions([])).toBe(true)
  // A list with only unknown names isn't empty, so managing stays closed.
  expect(canManageBotPermissions(['fly'])).toBe(false)
})
