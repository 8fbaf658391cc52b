/*
 * Pins how workspace paths are resolved: blank paths and the bare root become /data, relative ones
 * start there, and "../etc" climbs out to /etc.
 */
import { expect, it } from 'vitest'
import { cleanPosixPath, normalizeFileManagerPath } from './file-manager-path'

it.each([
  ['', '/data'],
  ['  ', '/data'],
  ['/', '/data'],
  ['/..', '/data'],
  ['notes/a.md', '/data/notes/a.md'],
  ['/data/./x//y/', '/data/x/y'],
  ['/tmp/x', '/tmp/x'],
  ['../etc', '/etc'],
])('reads the workspace path "%s" as %s', (path, expected) => {
  expect(normalizeFileManagerPath(path)).toBe(expected)
})

it('keeps leading steps upwards of a relative path', () => {
  // The second ".." removes "a"; the third finds only ".." before it and is kept.
  expect(cleanPosixPath('../a/../../b')).toBe('../../b')
})
