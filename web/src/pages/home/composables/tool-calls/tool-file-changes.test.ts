/*
 * Checks how a patch's diff is shared out among the files it changed, and how those files are read
 * from a tool result or from the patch text. The inputs mix usable entries with unusable ones, so
 * the expected lists also show what is dropped.
 */
import { expect, it } from 'vitest'
import { toolCall } from '../../components/chat-view.fixtures'
import { patchFileDiffs, patchFilesFromInput, patchFilesFromResult } from './tool-file-changes'

/**
 * One hunk with one removed and two added lines, so a file that gets such a section counts 2 and
 * 1.
 */
const section = (from: string, to: string) => `--- ${from}\n+++ ${to}\n@@ -1 +1,2 @@\n-old\n+new\n+more\n`
const patch = (files: { path: string; operation: string }[], diff: string) =>
  patchFileDiffs(toolCall('apply_patch', { result: { files }, diff }))

it('gives each file of a patch its own part of the diff', () => {
  const diff =
    section('a/x/a.ts', 'b/x/a.ts') + section('a/x/b.ts', 'b/y/b.ts') + section('/dev/null', 'b/new.ts')
  const files = patch(
    [
      { path: '/x/b.ts', operation: 'update' },
      { path: 'gone.ts', operation: 'delete' },
      { path: 'x/a.ts', operation: 'modified' },
      { path: 'new.ts', operation: 'add' },
    ],
    diff,
  )
  // The order is that of the file list, not of the diff. The deleted file claims no section, so
  // its counts are zero.
  expect(files.map(({ path, movedTo, add, remove }) => [path, movedTo, add, remove])).toEqual([
    ['/x/b.ts', '/y/b.ts', 2, 1],
    ['gone.ts', '', 0, 0],
    ['x/a.ts', '', 2, 1],
    ['new.ts', '', 2, 1],
  ])
  expect(files[0]?.diff).toContain('b/y/b.ts')
})

it('shows no part of a diff that belongs to an unknown file', () => {
  const diff = section('a/a.ts', 'b/a.ts') + section('a/b.ts', 'b/b.ts')
  expect(patch([{ path: 'a.ts', operation: 'update' }], diff)).toEqual([])
})

it('finds the changed files wherever they are named', () => {
  const named = (result: unknown) =>
    patchFilesFromResult(toolCall('apply_patch', { result })).map(
      ({ operation, path }) => `${operation} ${path}`,
    )
  // The empty object in `kind` names no operation, so `b` is dropped.
  expect(named({ changes: [{ path: 'a', operation: 'added' }, { path: 'b', kind: {} }, null] })).toEqual([
    'add a',
  ])
  expect(named({ changes: ['?'], files: [{ path: 'a', operation: 'deleted' }] })).toEqual(['delete a'])
  // An empty `files` list still ends the search, so `added` goes unread.
  expect(named({ files: [], added: ['a'] })).toEqual([])
  expect(named({ deleted: ['c', 3], added: ['a'] })).toEqual(['add a', 'delete c'])
  expect(named('done')).toEqual([])

  const text =
    '*** Begin Patch\n  *** Update File: a b.ts \n+*** Add File: no\n*** Delete File: \n*** Add File: c'
  expect(patchFilesFromInput(text)).toEqual([
    { operation: 'modify', path: 'a b.ts' },
    { operation: 'add', path: 'c' },
  ])
})
