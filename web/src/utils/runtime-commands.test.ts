/*
 * Covers the slash commands from the list to the answer: which are offered, what choosing one puts
 * in the composer, which texts the page handles itself, and how modes and results read once
 * translated.
 */
import { describe, expect, it } from 'vitest'
import {
  composerLocalQuickActionID,
  runtimeCommandComposerText,
  visibleRuntimeCommands,
} from './runtime-commands'
import { type CatalogLookup, localizeRuntimeCommandResult, localizeRuntimeMode } from './runtime-presentation'

/**
 * The second `status` is a duplicate, `new` and `HELP` are reserved whatever their case, and the
 * last four names can't be typed after a slash as one word.
 */
const commands = [
  { name: 'status', description: 'First' },
  { name: 'status', description: 'Second' },
  { name: 'compact' },
  { name: 'shrink', description: ' Like Compact ' },
  ...['new', 'HELP', ' padded', '/slashed', 'two words', ''].map((name) => ({ name })),
]

// "second" finds nothing although a description matches: the first `status` has already taken the
// name when the query is tested.
it.each([
  ['', ['status', 'compact', 'shrink']],
  [' COMP', ['compact', 'shrink']],
  ['second', []],
])('lists for "%s" the commands %j', (query, names) => {
  expect(visibleRuntimeCommands(commands, query).map(({ name }) => name)).toEqual(names)
})

// A blank hint counts as no input, and a name of two words gives no text at all.
it('leaves a blank only after a command that takes input', () => {
  const picked = [
    { name: 'review', input_hint: 'branch' },
    { name: 'status', input_hint: ' ' },
    { name: 'a b' },
  ]
  expect(picked.map(runtimeCommandComposerText)).toEqual(['/review ', '/status', ''])
})

// The one `supported` flag is passed for both plan mode and the goal shortcut. Words after "/goal"
// make it a message to send, and the model menu opens only where no external agent is in charge.
it.each([
  [' /GOAL ', true, true, 'goal'],
  ['/goal', true, false, ''],
  ['/goal ship it', true, true, ''],
  ['/plan', true, true, 'plan'],
  ['/models', false, false, 'model'],
  ['/models', true, true, ''],
])('handles "%s" itself (agent: %s, supported: %s) as "%s"', (text, isAgent, isSupported, id) => {
  expect(composerLocalQuickActionID(text, isAgent, isSupported, isSupported)).toBe(id)
})

describe("in the user's language", () => {
  const catalog = new Map([
    ['mode.name', 'Ask'],
    ['runtime.result.fields.tokens', 'Tokens'],
    ['runtime.result.unknown', 'Unavailable'],
    ['runtime.result.empty', 'Nothing'],
  ])
  // Keys missing from the map return the fallback, as `CatalogLookup` asks.
  const t: CatalogLookup = (key, fallback) => catalog.get(key) ?? fallback

  it("a mode has the server's name, else the catalog's, else its id, and keeps its look", () => {
    const modes = [
      { id: 'a', name: 'Own', i18n_key: 'mode' },
      { id: 'b', i18n_key: 'mode' },
      { id: 'c', warning: true, icon: 'hand' },
    ]
    expect(modes.map((mode) => localizeRuntimeMode(mode, t))).toMatchObject([
      { name: 'Own' },
      { name: 'Ask' },
      { name: 'c', warning: true, icon: 'hand' },
    ])
  })

  // The last column tells whether the raw data is kept. `model` has no label in the catalog and
  // shows its key, `secondary` has no percentage and gives no line, and the 7 among the servers is
  // skipped. The unknown command has no summary, so its JSON becomes the text and the data goes.
  it.each([
    [
      'status',
      {
        model: null,
        tokens: 12_000,
        usage: { input_tokens: 7 },
        limits: { primary: { usedPercent: 40 }, secondary: {} },
      },
      'model: Unavailable\nTokens: 12,000\ninput_tokens: 7\nprimary: 40%',
      true,
    ],
    ['status', { limits: 'none' }, 'limits: none', true],
    ['mcp', [{ name: 'a', authStatus: 'expired' }, 'b', 7], '- a — expired\n- b', true],
    ['skills', [], 'Nothing', true],
    ['other', { a: 1 }, '{\n  "a": 1\n}', false],
  ])('the data of /%s reads well: %j', (command, data, text, keepsData) => {
    // The notice has no translation and stands for itself; the missing `text_key` yields an empty
    // part, which must not leave a gap between the paragraphs.
    expect(
      localizeRuntimeCommandResult({ notice: 'seen', text_key: 'missing', data }, t, 'en', command),
    ).toMatchObject({
      text: `seen\n\n${text}`,
      data: keepsData ? data : undefined,
    })
  })
})
