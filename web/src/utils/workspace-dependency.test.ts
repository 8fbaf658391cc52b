/*
 * Checks what is shown and offered for a tool in each state, which versions may be typed, and how
 * prerequisites are ordered. The items hold only the fields that a case depends on. Expected menus
 * are written as the kinds of their enabled entries, joined by spaces.
 */
import type { WorkspaceDependency } from '@tavro/sdk'
import { expect, it } from 'vitest'
import {
  dependencyMenuActions,
  dependencyPrimaryAction,
  dependencyStatusBadge,
  dependencyText,
  missingPrerequisites,
  prerequisiteOrder,
  prerequisiteRevisions,
  validDependencyVersion,
} from './workspace-dependency'

/**
 * The installed "v1.0" equals a latest "1.0" once the "v" is dropped, so that pair offers no
 * update.
 */
const copy = {
  installed_version: 'v1.0',
  previous_version: '0.9',
  actions: ['update', 'reinstall', 'rollback'],
}

// Each row holds the item, the end of its badge key, the operation of the main button and the
// usable menu entries.
it.each<[WorkspaceDependency, string, string | undefined, string]>([
  [{ actions: ['install'] }, 'notInstalled', 'install', 'viewScript'],
  [{ status: 'missing', actions: ['install'] }, 'missing', 'install', 'viewScript'],
  [{ status: 'failed' }, 'failed', undefined, ''],
  [{ status: 'failed', actions: ['install'] }, 'failed', 'install', 'viewScript'],
  [
    { status: 'failed', latest_version: '2', actions: ['reinstall'] },
    'failed',
    'reinstall',
    'reinstall viewScript',
  ],
  [{ ...copy, status: 'failed', latest_version: '2' }, 'failed', 'update', 'reinstall rollback viewScript'],
  [
    { ...copy, status: 'installed', latest_version: '1.0' },
    'installed',
    undefined,
    'reinstall rollback viewScript',
  ],
  [
    { status: 'installed', update_available: true, actions: ['install'] },
    'updateAvailable',
    'install',
    'reinstall viewScript',
  ],
  [{ ...copy, status: 'updating' }, 'updating', undefined, 'viewScript'],
  [{ ...copy, status: 'failed', platform_supported: false }, 'unsupported', undefined, 'viewScript'],
])('offers for %j what the server allows', (item, badge, operation, menu) => {
  const usable = dependencyMenuActions(item, 'running').filter(({ disabled }) => !disabled)
  expect(dependencyStatusBadge(item).key).toBe(`bots.dependencies.status.${badge}`)
  expect(dependencyPrimaryAction(item, 'running')?.operation).toBe(operation)
  // Holds for a disabled button as well as for no button at all.
  expect(dependencyPrimaryAction(item, 'not_running')?.disabled).not.toBe(false)
  expect(usable.map(({ kind }) => kind).join(' ')).toBe(menu)
})

it('takes a release as a version, but no path, range or option', () => {
  const good = [' ', 'latest', '2024.01.05+build-7', 'a'.repeat(128)]
  const bad = ['-rf', '.x', '1..2', 'a/b', '1 2', '~1', 'a'.repeat(129)]
  expect([...good, ...bad].filter(validDependencyVersion)).toEqual(good)
})

it('orders prerequisites first, through cycles and unknown ids', () => {
  const items = [
    { id: 'p', requires: ['q', 'r', 'gone'] },
    { id: 'q', requires: ['r', 'p'], status: 'installed', definition_revision: 'q1' },
    { id: 'r', definition_revision: 'r1' },
  ]
  // The walk goes from p to q to r. r needs nothing and comes first; q's way back to p is cut
  // because p was already visited.
  expect(prerequisiteOrder(['p'], (id) => items.find((item) => item.id === id)?.requires)).toEqual([
    'r',
    'q',
    'gone',
  ])
  // "gone" has no item and so no status, which counts as missing; it has no revision to report
  // either.
  expect(missingPrerequisites(items[0]!, items).map(({ id }) => id)).toEqual(['r', 'gone'])
  expect(prerequisiteRevisions(items[0]!, items)).toEqual({ q: 'q1', r: 'r1' })
})

// The Japanese name is blank, so the English one is taken, ahead of the item's own name.
it('falls back to English, and then to the id', () => {
  expect(
    dependencyText(
      { name: 'own', translations: { en: { name: 'English' }, ja: { name: ' ' } } },
      'name',
      'ja-JP',
    ),
  ).toBe('English')
  expect(dependencyText({ id: 'node' }, 'name', 'zh')).toBe('node')
})
