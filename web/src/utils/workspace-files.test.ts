/*
 * Checks how names are sorted into kinds of files, and how sizes, paths and listings are written
 * and compared. A name can be of several kinds or of none.
 */
import { expect, it } from 'vitest'
import { formatFileSize } from './format-bytes'
import {
  directoryEntriesFingerprint,
  getDocumentPreviewKind,
  isArchiveFile,
  isImageFile,
  isTextFile,
  joinPath,
  parentPath,
  sortDirsFirst,
} from './workspace-files'

// Extensions match in any case, but a whole name such as "Makefile" only as written. "site.gz" is
// no archive, since ".gz" counts only after ".tar".
it.each([
  ['notes.TXT', 'text'],
  ['Makefile', 'text'],
  ['makefile', ''],
  ['.gitignore', 'text'],
  ['.env.local', 'text'],
  ['notes.', ''],
  ['logo.svg', 'text image'],
  ['quay.JPG', 'image'],
  ['Offer.PDF', 'pdf'],
  ['site.TAR.GZ', 'archive'],
  ['site.gz', ''],
])('takes %s for "%s"', (name, kinds) => {
  const found = [
    isTextFile(name) && 'text',
    isImageFile(name) && 'image',
    getDocumentPreviewKind(name),
    isArchiveFile(name) && 'archive',
  ]
  expect(found.filter(Boolean).join(' ')).toBe(kinds)
})

// Terabytes are the largest unit, so 1024 to the fifth power stays "1024.0 TB".
it('writes sizes in steps of 1024, up to terabytes', () => {
  const sizes = [undefined, 0, 1023, 1024, 1536, 50 * 1024 ** 2, 1024 ** 5]
  expect(sizes.map(formatFileSize)).toEqual(['', '0 B', '1023 B', '1.0 KB', '1.5 KB', '50.0 MB', '1024.0 TB'])
})

it('joins paths and finds their parents', () => {
  expect([joinPath('/data/', '/x/'), joinPath('/data', ''), joinPath('a', 'b'), joinPath('')]).toEqual([
    '/data/x',
    '/data',
    'a/b',
    '/',
  ])
  // The root is its own parent, and a relative name without a folder also leads to "/".
  expect(['/data/a/b.txt', '/data/a/', '/data', 'a', '/', ''].map(parentPath).join(' ')).toBe(
    '/data/a /data / / / /',
  )
})

it('sorts folders first, and notices any change of a listing', () => {
  const entries = [{ name: 'B.txt' }, { name: 'zoo', isDir: true }, { name: 'a.txt', size: 1 }]
  expect(sortDirsFirst(entries).map(({ name }) => name)).toEqual(['zoo', 'a.txt', 'B.txt'])
  // The same entries, then in reverse order, then with another size: three listings that need
  // three fingerprints.
  const variants = [entries, entries.toReversed(), entries.with(2, { name: 'a.txt', size: 2 })]
  expect(new Set(variants.map(directoryEntriesFingerprint)).size).toBe(3)
})
