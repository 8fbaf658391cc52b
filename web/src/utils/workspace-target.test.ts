/*
 * Checks that a computer's availability and its status label agree for mixed kind, status and
 * online values, and that session metadata gives its target from either the separate id or the
 * nested record.
 */
import { expect, it } from 'vitest'
import {
  workspaceTargetAvailable,
  workspaceTargetFromSessionMetadata,
  workspaceTargetStatusLabel,
} from './workspace-target'

it.each([
  [{ kind: 'native', online: false }, true, 'runtimes.status.online'],
  [{ online: true }, true, 'runtimes.status.online'],
  [{ status: 'online', online: false }, false, 'runtimes.status.online'],
  [{ status: 'revoked', online: true }, false, 'runtimes.status.revoked'],
  [{ status: 'asleep' }, false, 'asleep'],
  [{}, false, 'runtimes.status.offline'],
])('judges the computer %j', (given, isAvailable, label) => {
  // The row is spread last so that it can replace the remote kind, as the native case does.
  const target = { target_id: 't', kind: 'remote', ...given }
  expect([workspaceTargetAvailable(target), workspaceTargetStatusLabel(target, (key) => key)]).toEqual([
    isAvailable,
    label,
  ])
})

it("reads a session's computer in both of its forms", () => {
  const workspace_target = { target_id: 'old', kind: 7, name: ' Studio ' }
  // toEqual ignores undefined properties, so the numeric kind, which is dropped, need not be
  // listed.
  expect(workspaceTargetFromSessionMetadata({ workspace_target_id: ' new ', workspace_target })).toEqual({
    target_id: 'new',
    name: 'Studio',
  })
  expect(workspaceTargetFromSessionMetadata({ workspace_target })?.target_id).toBe('old')
  // A blank id is not nullish, so it hides the nested "old" instead of falling back to it, and
  // then trims to nothing.
  expect(workspaceTargetFromSessionMetadata({ workspace_target_id: ' ', workspace_target })).toBeUndefined()
  expect(workspaceTargetFromSessionMetadata({ workspace_target: { name: 'Studio' } })).toBeUndefined()
})
