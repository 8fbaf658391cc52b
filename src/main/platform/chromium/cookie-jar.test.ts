/*
 * Tests the cookie jar through its own methods and real files: which cookies go to which address,
 * what the next start finds, and what happens with damaged, encrypted or unwritable files. A jar
 * reads its file on first use and then works from memory, so a second jar on the same file plays
 * the part of the next start. `store` writes only after a delay, which is why the tests call
 * `save` before they look at the file.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createCookieJar } from './cookie-jar'
import { createSecureStorage, newKey } from './secure-storage'
import { temporaryFolder } from '../../temporary-folder.fixtures'

const LOGIN = 'https://team.example.com/sub/api/v1/login'
const newFile = () => join(temporaryFolder(), 'cookies.json')

afterEach(() => vi.useRealTimers())

// Each cookie is set by LOGIN, so without a Path it gets `/sub/api/v1`. That covers
// `/sub/api/v1/me` but not `/sub/api/v10`, since whole segments are compared. A Domain has to
// cover the host but doesn't widen the cookie's reach, and Max-Age wins over Expires.
it.each([
  ['session=a=b; HttpOnly; SameSite=Lax; Path=/', 'https://team.example.com/', 'session=a=b'],
  ['session=1', 'https://team.example.com/sub/api/v1/me', 'session=1'],
  ['session=1', 'https://team.example.com/sub/api/v10', ''],
  ['session=1; path=/sub', 'https://team.example.com/sub/x', 'session=1'],
  ['session=1; Path=/', 'https://other.example.com/', ''],
  ['session=1; Path=/', 'https://team.example.com:8443/', ''],
  ['session=1; Path=/; Secure', 'http://team.example.com/', ''],
  ['session=1; Path=/; Domain=.example.com', 'https://team.example.com/', 'session=1'],
  ['session=1; Path=/; Domain=elsewhere.com', 'https://team.example.com/', ''],
  ['session=1; Path=/; Max-Age=0', 'https://team.example.com/', ''],
  [
    'session=1; Path=/; Max-Age=60; Expires=Thu, 01 Jan 1970 00:00:00 GMT',
    'https://team.example.com/',
    'session=1',
  ],
  ['no cookie', 'https://team.example.com/', ''],
])('after "%s", sends %s "%s"', (header, url, sent) => {
  const jar = createCookieJar(newFile())
  jar.store(new URL(LOGIN), [header])
  expect(jar.header(new URL(url))).toBe(sent)
  // Also cancels the pending timer, which would otherwise write after the test has ended.
  jar.save()
})

it('keeps the sign-in for the next start, for its owner alone, until it ends or is cleared', () => {
  // Comes before the first `store`, so that the expiry and the save timer both follow the fake
  // clock.
  vi.useFakeTimers()
  const file = newFile()
  const url = new URL('http://localhost:4780/api/v1/login')
  const jar = createCookieJar(file)
  // Secure is accepted over plain HTTP because localhost counts as secure. The next `store`
  // replaces this session, having the same name and path, and leaves the theme alone.
  jar.store(url, ['session=old; Path=/; Secure', 'theme=dark; Path=/; Max-Age=60'])
  jar.store(url, ['session=new; Path=/'])
  jar.save()
  expect(statSync(file).mode & 0o777).toBe(0o600)

  const next = createCookieJar(file)
  expect(next.header(url).split('; ').toSorted()).toEqual(['session=new', 'theme=dark'])
  // Exactly 60 seconds later the theme is gone: a cookie lives only while its expiry is greater
  // than the current time.
  vi.advanceTimersByTime(60_000)
  expect(next.header(url)).toBe('session=new')
  next.clear(url)
  next.save()
  expect(createCookieJar(file).header(url)).toBe('')
})

it('starts signed out when the file is damaged', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const file = newFile()
  writeFileSync(file, '{"')
  expect(createCookieJar(file).header(new URL(LOGIN))).toBe('')
})

it('drops what is no cookie, and goes on with the others', () => {
  const file = newFile()
  const good = { name: 'session', value: '1', path: '/', secure: false }
  const url = new URL('http://good/')
  // The last three each break one rule: no path, a line break that would split the header, and an
  // expiry that is no number.
  const bad = [
    null,
    'text',
    { ...good, path: undefined },
    { ...good, value: 'a\r\nb' },
    { ...good, expires: 'x' },
  ]
  writeFileSync(file, JSON.stringify({ text: 'session', record: good, nothing: null, good: [...bad, good] }))
  const jar = createCookieJar(file)
  for (const host of ['text', 'record', 'nothing']) expect(jar.header(new URL(`http://${host}/`))).toBe('')
  expect(jar.header(url)).toBe('session=1')
  jar.store(url, ['theme=dark; Path=/'])
  expect(jar.header(url)).toBe('session=1; theme=dark')
  jar.save()
})

it('encrypts what it keeps where the system has a key, and takes over what it kept before', () => {
  const file = newFile()
  const url = new URL('https://team.example.com/')
  const plain = createCookieJar(file)
  plain.store(url, ['session=secret'])
  plain.save()
  const key = newKey()
  const storage = createSecureStorage(() => key)
  const sealed = createCookieJar(file, () => storage)
  expect(sealed.header(url)).toBe('session=secret')
  // `save` does nothing without a pending change, so this `store` is what gets the plain file
  // rewritten as an encrypted one.
  sealed.store(url, ['theme=dark'])
  sealed.save()
  expect(readFileSync(file, 'utf8')).not.toMatch(/secret|team/)
  expect(createCookieJar(file, () => storage).header(url)).toBe('session=secret; theme=dark')

  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Makes keys of its own, so decrypting fails and the jar starts empty, just as it does below
  // without any encryption.
  const ofAnother = createSecureStorage(newKey)
  expect(createCookieJar(file, () => ofAnother).header(url)).toBe('')
  expect(createCookieJar(file).header(url)).toBe('')
})

it('forgets the sign-in also when the disk takes nothing more', () => {
  const file = newFile()
  const url = new URL(LOGIN)
  const jar = createCookieJar(file)
  jar.store(url, ['session=1'])
  jar.save()
  // No file can be written in this folder's place.
  mkdirSync(`${file}.tmp`)
  // Clearing the only server deletes the file instead of writing an empty one, so it never needs
  // the blocked `.tmp` path.
  jar.clear(url)
  expect(createCookieJar(file).header(url)).toBe('')
})
