/*
 * Plays the server with a shallow ref and the user with writes to the form, and checks which side
 * wins. The sync runs synchronously, so each expectation can follow a change directly.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { effectScope, reactive, ref, shallowRef } from 'vue'
import { useServerSyncedRecord, useServerSyncedScalar } from './useServerSynced'

type Provider = { id?: string; name?: string; url?: string; headers?: Record<string, string> }

const sync = (source: { value: Provider }, form: Provider) =>
  effectScope().run(() =>
    useServerSyncedRecord(form, {
      source: () => source.value,
      // The id is dropped from the fields, since it only tells which record is shown.
      server: (record) => ({ ...record, id: undefined }),
      identity: ({ id }) => (id ? `id:${id}` : 'draft'),
    }),
  )!

describe('a form', () => {
  let server: { value: Provider }
  let form: Provider
  let synced: ReturnType<typeof sync>
  beforeEach(() => {
    server = shallowRef({ id: '1', name: 'Local', url: 'a', headers: { x: '1' } })
    // The first sync counts as a change of record, so these leftovers must vanish.
    form = reactive({ name: 'left over', old: true } as Provider)
    synced = sync(server, form)
  })

  it('starts as the record, and follows it where the user typed nothing', () => {
    expect(form).toEqual({ name: 'Local', url: 'a', headers: { x: '1' } })
    form.name = 'Mine'
    // `headers` is missing here and was not touched, so it leaves the form, while the edited name
    // stays.
    server.value = { id: '1', name: 'Theirs', url: 'b' }
    expect(form).toEqual({ name: 'Mine', url: 'b' })
  })

  it('keeps what was typed inside a nested value, and what the server no longer has', () => {
    form.headers!.x = '2'
    server.value = { id: '1', name: 'Local', headers: { x: '3' } }
    expect(form).toEqual({ name: 'Local', headers: { x: '2' } })
    server.value = { id: '1' }
    expect(form).toEqual({ headers: { x: '2' } })
  })

  it('reads the same as the server once nothing differs, also as text', () => {
    // The keys come in another order than in the form. The baseline is rebuilt in the form's
    // order, without which the two texts would differ.
    server.value = { id: '1', headers: {}, url: 'b', name: 'Local' }
    expect(JSON.stringify(form)).toBe(JSON.stringify(synced.synced.value))
  })

  it('forgets the edits of another record', () => {
    form.name = 'Mine'
    server.value = { id: '2', url: 'c' }
    expect(form).toEqual({ url: 'c' })
  })

  it.each(['before', 'after'])(
    'keeps what was typed during a save, when the refetch comes %s its end',
    (order) => {
      form.name = 'Sent'
      // Taken before the next edit, so it still holds the url `a`, as a request already sent
      // would.
      const sent = { ...form }
      form.url = 'typed meanwhile'
      const refetch = () => (server.value = { id: '1', name: 'Sent, tidied', url: 'a' })
      if (order === 'before') refetch()
      synced.markClean(sent)
      if (order === 'after') refetch()
      // A new object makes the sync run again. If the refetch came first, it still saw `Sent` as
      // an edit against `Local`; only now, with `Sent` as the baseline, does the tidied name get
      // in.
      server.value = { ...server.value }
      expect(form).toMatchObject({ name: 'Sent, tidied', url: 'typed meanwhile' })
    },
  )
})

it('keeps what is typed while a draft becomes a record', () => {
  const server = shallowRef<Provider>({ name: '' })
  const form = reactive<Provider>({})
  const { markClean, synced } = sync(server, form)
  form.name = 'New'
  const sent = { ...form }
  form.url = 'typed meanwhile'
  // Naming the coming identity keeps the next sync from being a hard reset, which would overwrite
  // the url typed meanwhile.
  markClean(sent, 'id:7')
  expect(synced.value).toEqual({ name: 'New' })
  server.value = { id: '7', name: 'New', url: '' }
  expect(form).toEqual({ name: 'New', url: 'typed meanwhile' })
})

it('leaves a value empty that the user has cleared', () => {
  const server = ref('UTC')
  const target = ref('')
  effectScope().run(() =>
    useServerSyncedScalar(target, {
      source: () => server.value,
      server: (value) => value,
      identity: () => 'me',
    }),
  )
  expect(target.value).toBe('UTC')
  // Differs from the baseline `UTC`, so it counts as an edit, and `CET` does not replace it.
  target.value = ''
  server.value = 'CET'
  expect(target.value).toBe('')
})
