/*
 * Covers the version shown to the user and the ways to a newer one: the label, the check for a
 * release, the cleaned release notes and the buttons of the update dialog. The release check runs
 * in a real store against a stubbed fetch, which is removed after each test. The dialog gets a
 * bridge that only records what it is asked.
 */
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import type { DesktopUpdateState } from '@shared/updates'
import { REPOSITORY_URL } from '@/constants/project'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { useCapabilitiesStore } from '@/store/capabilities'
import { useUpdateStore } from '@/store/update'
import { formatVersionLabel } from '@/utils/version'
import { cleanReleaseNotes } from './release-notes'
import UpdateDialog from './update-dialog.vue'

afterEach(() => vi.unstubAllGlobals())

it.each([
  [' V1.4.0 ', 'v1.4.0'],
  ['2.0-rc.1', 'v2.0-rc.1'],
  ['dev', 'dev'],
  ['1', '1'],
  [undefined, ''],
])('labels the version %j as %j', (version, label) => {
  expect(formatVersionLabel(version)).toBe(label)
})

/**
 * Gives a store of its own to each test, with the server's version already loaded, and puts the
 * stub in place before any check runs. The answer is a function because a response's body can be
 * read only once.
 */
function releaseCheck(serverVersion: string, answer: () => Response) {
  const pinia = createPinia()
  useCapabilitiesStore(pinia).$patch({ serverVersion, loaded: true })
  const fetch = vi.fn(async () => answer())
  vi.stubGlobal('fetch', fetch)
  return { update: useUpdateStore(pinia), fetch }
}

it.each([
  ['1.4.0', 'v1.4.0', false],
  ['1.5.0', 'v1.4.0', true],
  ['dev', 'v1.4.0', false],
  ['1.4.0', 'nightly', false],
])('server %s and release %s: an update is %s', async (server, tag_name, hasUpdate) => {
  const { update, fetch } = releaseCheck(server, () =>
    Response.json({ tag_name, html_url: 'javascript:alert(1)' }),
  )
  // The second call comes while the first is still running: it answers false at once, and the
  // single fetch below shows that it asked nobody.
  expect(await Promise.all([update.check(), update.check()])).toEqual([hasUpdate, false])
  expect(fetch).toHaveBeenCalledOnce()
  expect(update.releaseUrl).toBe(`${REPOSITORY_URL}/releases/latest`)
})

it('does not count a refused check as done', async () => {
  const { update } = releaseCheck('1.4.0', () => new Response('', { status: 403 }))
  await expect(update.check()).rejects.toThrow('HTTP 403')
  // Both flags must be down after the failure, so that a later check isn't taken for a repeated or
  // a running one.
  expect([update.checked, update.checking]).toEqual([false, false])
})

// `@` stands for the repository's address and is filled in below, once per text, since replace
// with a string changes only the first match. The commit is cut to seven characters, the full stop
// stays outside the link, and an address that is already a link's target is left alone.
it.each([
  ['<SAMP><@/pull/12></samp>', '[#12](@/pull/12)'],
  ['in @/commit/0123abcdef.', 'in [0123abc](@/commit/0123abcdef).'],
  ['[the bug](@/issues/7)', '[the bug](@/issues/7)'],
])('cleans the note %s', (note, cleaned) => {
  expect(cleanReleaseNotes(note.replace('@', REPOSITORY_URL))).toBe(cleaned.replace('@', REPOSITORY_URL))
})

it.each<[Partial<DesktopUpdateState>, string, string[]]>([
  [{ status: 'idle' }, 'Check for updates', ['check']],
  [{ status: 'error' }, 'Retry update', ['check']],
  [{ status: 'downloading', progress: 0 }, 'Downloading… 0%', []],
  [{ status: 'downloaded' }, 'Restart to Update', ['install']],
  [{ status: 'installing' }, 'Restarting…', []],
])('with %j two presses on "%s" ask for %j', async (state, label, expected) => {
  const asked: string[] = []
  // The promise never settles, so the first request is still under way when the second press
  // comes.
  const ask = (name: string) => () => new Promise(() => asked.push(name))
  const bridge = { check: ask('check'), install: ask('install') }
  await mountWithAnswers(UpdateDialog, { open: true, version: '1.2.3', bridge, state }, {})
  const button = [...document.querySelectorAll('button')].find((each) => each.textContent.trim() === label)!
  button.click()
  button.click()
  // One entry at most: the second press must not repeat the request, and the busy states ask for
  // nothing.
  expect(asked).toEqual(expected)
})
