/*
 * Checks how `withEdits` merges a form's edits with a record that has changed on the server in the
 * meantime.
 */
import { expect, it } from 'vitest'
import { withEdits } from './records'

/**
 * This is the state the form began with. Each row gives the edited and the latest record, then
 * only the fields in which the result differs from this one.
 */
const stored = { name: 'Local', on: true, tags: ['a'], env: { KEY: 'old', HOST: 'here' } }

// Where both sides changed the same field, the edit wins. With `env` removed here, `KEY` and
// `HOST` go, but `NEW` stays because the form never knew it. In the last row the field order alone
// makes the JSON differ, so the merge goes down to the single fields and finds no edit.
it.each([
  ['another field', { ...stored, name: 'Mine' }, { ...stored, on: false }, { name: 'Mine', on: false }],
  ['the same field', { ...stored, name: 'Mine' }, { ...stored, name: 'Theirs' }, { name: 'Mine' }],
  [
    'another field of an inner record',
    { ...stored, env: { KEY: 'mine', HOST: 'here', NEW: 'mine' } },
    { ...stored, env: { HOST: 'there', KEY: 'old' } },
    { env: { KEY: 'mine', HOST: 'there', NEW: 'mine' } },
  ],
  [
    'the same list',
    { ...stored, tags: ['a', 'mine'] },
    { ...stored, tags: ['theirs'] },
    { tags: ['a', 'mine'] },
  ],
  [
    'a field beside one removed here',
    { ...stored, env: { KEY: 'old' } },
    { ...stored, on: false },
    { on: false, env: { KEY: 'old' } },
  ],
  [
    'a record that was removed here',
    { ...stored, env: undefined },
    { ...stored, env: { KEY: 'old', HOST: 'here', NEW: 'theirs' } },
    { env: { NEW: 'theirs' } },
  ],
  [
    'a field that was removed there',
    { ...stored, env: { KEY: 'mine', HOST: 'here' } },
    { ...stored, env: { KEY: 'old' } },
    { env: { KEY: 'mine' } },
  ],
  [
    'nothing, the fields in another order',
    { env: { HOST: 'here', KEY: 'old' }, tags: ['a'], on: true, name: 'Local' },
    { ...stored, env: { KEY: 'new' } },
    { env: { KEY: 'new' } },
  ],
])('keeps both changes when a colleague has changed %s', (_what, edited, latest, expected) => {
  expect(withEdits<object>(latest, { former: stored, edited })).toStrictEqual({ ...stored, ...expected })
})
