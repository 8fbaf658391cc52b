/*
 * Tests the file operations of a bot's workspace over HTTP, and looks at the real folder on disk
 * to see what they did. One server serves all the tests and is seeded anew before each. A second
 * temporary folder plays the rest of the disk: links in the workspace point to it, and its secret
 * must neither be read nor changed.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { strToU8, zipSync } from 'fflate'
import { afterAll, beforeEach, expect, it } from 'vitest'
import { startTestServer } from '../testing'
import { bots } from '../world/bots'
import { workspacePath } from '../world/workspace'
import { pack } from './archives'

const server = await startTestServer()
const outside = mkdtempSync(join(tmpdir(), 'tavro-outside-'))
writeFileSync(join(outside, 'secret.txt'), 'the secret')
afterAll(async () => {
  await server.close()
  rmSync(outside, { recursive: true })
})
beforeEach(() => server.control({ do: 'reseed' }))

const FS = '/api/tavro/bots/mira/container/fs'
const get = (operation: string, path: string, user = 'elena') =>
  server.as(user).call('GET', `${FS}${operation}?${new URLSearchParams({ path })}`)
const post = (operation: string, body: object, user = 'elena') =>
  server.as(user).call('POST', FS + operation, body)

/**
 * Gives the real place of a path below `/data`; an empty path gives the workspace folder itself.
 * It looks the bot up at each call, since `reseed` empties the slices between tests.
 */
function real(path: string) {
  const mira = [...bots(server.state).values()].find(({ name }) => name === 'mira')!
  return join(workspacePath(server.state, mira, '/data'), path)
}

it('writes only over the revision that the writer has seen', async () => {
  const path = '/data/brand/voice.md'
  const { revision } = (await get('/read', path)).body
  // A byte order mark and mixed line ends must come back unchanged. The size counts bytes: 3 for
  // the mark, 5 for `one\r\n` and 4 for `two\n` make 12, though the string has a length of 10.
  const content = '\uFEFFone\r\ntwo\n'
  const saved = await post('/write', { path, content, expectedRevision: revision })
  expect((await get('/read', path)).body).toMatchObject({ content, revision: saved.body.revision, size: 12 })

  expect((await post('/write', { path, content: 'late', expectedRevision: revision })).status).toBe(409)
  await server.control({ do: 'file', bot: 'mira', path, content: null })
  // The revision is the last one saved, but the file is gone by now. A writer who expects a
  // revision must not bring a deleted file back.
  expect((await post('/write', { path, content, expectedRevision: saved.body.revision })).status).toBe(409)
  expect((await get('', path)).status).toBe(404)
})

it('lets a reader read, and nothing more', async () => {
  expect((await get('/list', '/data', 'tomas')).status).toBe(200)
  // Has the fields of several operations at once, so that one body can be sent to all of them.
  const body = {
    path: '/data/brand',
    content: '',
    recursive: true,
    oldPath: '/data/brand',
    newPath: '/data/b',
  }
  for (const operation of ['/write', '/mkdir', '/delete', '/rename', '/extract', '/upload']) {
    expect((await post(operation, body, 'tomas')).status, operation).toBe(403)
  }
})

it('renames over nothing, and keeps the root', async () => {
  const taken = await post('/rename', { oldPath: '/data/brand/voice.md', newPath: '/data/plans/spring.csv' })
  expect(taken.status).toBe(409)
  // `/data/brand/..` is the root in another spelling, so the check has to look at the resolved
  // path.
  expect((await post('/delete', { path: '/data/brand/..', recursive: true })).status).toBe(400)
  expect((await post('/delete', { path: '/data/brand' })).status).toBe(409)
  expect(existsSync(real('brand/voice.md'))).toBe(true)
})

it('leaves the folder of the bot neither by ".." nor by a link', async () => {
  symlinkSync(outside, real('door'))
  // The target doesn't exist yet. Writing through this link would create `new.txt` outside, and a
  // check that looks only at existing targets would miss it.
  symlinkSync(join(outside, 'new.txt'), real('dangling'))
  for (const path of [
    '/data/../etc/passwd',
    '/data/door/secret.txt',
    '/data/door/a/b.txt',
    '/data/dangling',
  ]) {
    const answers = await Promise.all([
      ...['', '/read', '/list', '/download'].map((operation) => get(operation, path)),
      ...['/write', '/mkdir'].map((operation) => post(operation, { path, content: 'x' })),
    ])
    // The set folds the six answers into one value, so a single status other than 400 fails the
    // path.
    expect(new Set(answers.map(({ status }) => status)), path).toEqual(new Set([400]))
  }
  expect((await post('/rename', { oldPath: '/data/plans', newPath: '/data/door/plans' })).status).toBe(400)
  expect((await post('/archive', { paths: ['/data/door/secret.txt'] })).status).toBe(400)
  // Unzipped first, since the text could not be found in compressed bytes. The link `door` is in
  // the archive, but not what it leads to.
  expect(gunzipSync(await pack(real(''), ['.'])).includes('the secret')).toBe(false)

  // Deleting the link must remove the link alone, even with `recursive`; the next line shows that
  // its target kept its file.
  expect((await post('/delete', { path: '/data/door', recursive: true })).status).toBe(204)
  expect(readdirSync(outside)).toEqual(['secret.txt'])
})

it('unpacks what it has packed beside the archive, without its links', async () => {
  symlinkSync(outside, real('brand/door'))
  writeFileSync(real('copy.tar.gz'), await pack(real(''), ['brand']))
  expect((await post('/extract', { path: '/data/copy.tar.gz' })).status).toBe(204)
  expect(readdirSync(real('copy/brand'))).toEqual(
    readdirSync(real('brand')).filter((name) => name !== 'door'),
  )
  expect(readFileSync(real('copy/brand/quay.jpg'))).toEqual(readFileSync(real('brand/quay.jpg')))
  // `unpack` creates its folder without `recursive`, so a second run fails on the folder `copy`
  // instead of mixing into it.
  expect((await post('/extract', { path: '/data/copy.tar.gz' })).status).toBe(409)
})

it.each([
  ['climbs out', zipSync({ 'a.txt': strToU8('a'), '../../escaped.txt': strToU8('b') })],
  ['is no archive', strToU8('plain text')],
])('refuses an archive that %s', async (_how, archive) => {
  writeFileSync(real('bad.zip'), archive)
  expect((await post('/extract', { path: '/data/bad.zip' })).body.code).toBe('workspace.archive_invalid')
  // From the folder `bad`, `../../escaped.txt` would land beside the workspace folder. `bad` must
  // be missing too, because `unpack` checks all members before it creates anything, so the
  // harmless `a.txt` isn't written either.
  expect([existsSync(real('bad')), existsSync(join(dirname(real('')), 'escaped.txt'))]).toEqual([
    false,
    false,
  ])
})
