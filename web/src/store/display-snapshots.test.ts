/*
 * Checks that a picture is found by tab id and by session id, that a tab yields its newest one,
 * and that the end of the auth session empties the store.
 */
import { createPinia } from 'pinia'
import { expect, it } from 'vitest'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { useDisplaySnapshotsStore } from './display-snapshots'

it('finds the latest picture of a tab and of each session, until the sign-out', () => {
  const store = useDisplaySnapshotsStore(createPinia())
  const found = () => ['tab', 's1', 's2'].map((id) => store.find('mira', id)?.dataUrl)
  store.upsert(' mira ', { tabId: 'tab', sessionId: 's1', dataUrl: 'first' })
  store.upsert('mira', { tabId: 'tab', sessionId: 's2', dataUrl: 'second' })
  // An empty picture is dropped, so the tab still yields "second".
  store.upsert('mira', { tabId: 'tab', dataUrl: '' })
  store.upsert('atlas', { tabId: 'tab', dataUrl: 'other' })
  expect(found()).toEqual(['second', 'first', 'second'])
  notifyAuthSessionCleared('logout')
  expect(found()).toEqual([undefined, undefined, undefined])
})
