/*
 * Checks how the composer gets the keyboard focus and how wide its model button may be. A small
 * page is written into the document and a component without output is mounted beside it, so that
 * the composables run inside a real setup and end with its unmounting. Key, paste and visibility
 * changes are then made on the document, and the tests look at which element has the focus or what
 * the field holds.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { reactive } from 'vue'
import { useComposerKeyboardFocus } from './useComposerKeyboardFocus'
import { modelTriggerWidthFor } from './useComposerLayout'
import { useUnfocusedComposerInput } from './useUnfocusedComposerInput'

/**
 * Starts as a function that does nothing, so the cleanup also works when no pane was mounted, as
 * when the width test runs alone.
 */
let unmount = () => {}
afterEach(() => {
  unmount()
  document.body.innerHTML = ''
})

/** A page with a composer; `use` runs as part of its pane. */
function page(html: string, use: (field: HTMLTextAreaElement) => void) {
  // The field must be in the document before the component mounts, because setup hands it to the
  // composable at once. Its wrapper lets a test hide the composer from outside.
  document.body.innerHTML = `<div id="pane"><textarea id="composer"></textarea></div>${html}`
  const field = document.querySelector<HTMLTextAreaElement>('#composer')!
  const pane = mount({
    setup() {
      use(field)
      return () => null
    },
  })
  unmount = () => pane.unmount()
  return field
}

/**
 * Mounts the composable for typing outside the field, then focuses the element marked "focused".
 * Without such an element the focus stays on the body.
 */
function typing(html = '', onPaste: (event: ClipboardEvent) => void = () => {}) {
  const field = page(html, (composer) =>
    useUnfocusedComposerInput({ textarea: () => composer, enabled: () => true, onPaste }),
  )
  document.querySelector<HTMLElement>('.focused')?.focus()
  return field
}

// The last column tells whether the field ends up focused. Space is kept for the button it would
// press, and an open menu keeps its letters, but a dialog that is hidden from assistive technology
// doesn't count as open.
it.each<[string, string, KeyboardEventInit, boolean]>([
  ['a letter', '', { key: 'a' }, true],
  ['the start of a composed word', '', { key: 'Process' }, true],
  ['a letter on a button', '<button class="focused"></button>', { key: 'a' }, true],
  ['a space on a button', '<button class="focused"></button>', { key: ' ' }, false],
  ['a shortcut', '', { key: 'k', ctrlKey: true }, false],
  ['an arrow', '', { key: 'ArrowUp' }, false],
  [
    'a letter in a terminal',
    '<div class="xterm"><a href="#" class="focused"></a></div>',
    { key: 'a' },
    false,
  ],
  ['a letter while a menu is open', '<div role="menu"></div>', { key: 'a' }, false],
  ['a letter beside a closed search', '<div role="dialog" aria-hidden="true"></div>', { key: 'a' }, true],
])('%s moves into the composer or not', (_case, html, key, moves) => {
  const field = typing(html)
  // The event starts at the focused element and bubbles, as a real key press does, so both the
  // target and listeners further up see it.
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, ...key }))
  expect(document.activeElement === field).toBe(moves)
})

it('pastes at the selection, unless the composer takes the text as a file', () => {
  const field = typing(
    '',
    (event) => event.clipboardData?.getData('text/plain') === 'long' && event.preventDefault(),
  )
  const changed = vi.fn()
  field.addEventListener('input', changed)
  field.value = 'a-c'
  // "long" is refused by the paste handler and changes nothing. "b" then replaces the selected
  // "-", which turns "a-c" into "abc" with a single input event.
  for (const text of ['long', 'b']) {
    field.setSelectionRange(1, 2)
    field.blur()
    // It has to be cancelable, or the handler's preventDefault would have no effect and "long"
    // would be inserted too.
    const paste = new Event('paste', { bubbles: true, cancelable: true })
    document.body.dispatchEvent(Object.assign(paste, { clipboardData: { getData: () => text } }))
  }
  expect([field.value, changed.mock.calls.length]).toEqual(['abc', 1])
})

/**
 * Asks for the focus while the composer can't take it, and returns the state with a function that
 * shows the composer and tells whether it got the focus.
 */
async function requestWhileHidden() {
  const state = reactive({ isRequested: false, owner: 'one', isEnabled: true })
  const field = page('', (composer) =>
    useComposerKeyboardFocus({
      textarea: () => composer,
      enabled: () => state.isEnabled,
      available: () => true,
      owner: () => state.owner,
      request: () => state.isRequested,
      consumeRequest: () => (state.isRequested = false),
    }),
  )
  field.parentElement!.hidden = true
  state.isRequested = true
  await flushPromises()
  async function show() {
    field.parentElement!.hidden = false
    await flushPromises()
    await flushPromises()
    return document.activeElement === field
  }
  return { state, show }
}

it('focuses a hidden composer once it shows', async () => {
  const { state, show } = await requestWhileHidden()
  // The request is already consumed while the composer is hidden, so the later focus can't come
  // from a request that is still standing.
  expect(state.isRequested).toBe(false)
  expect(await show()).toBe(true)
})

// Each change happens between the request and the showing. The focus must then stay away, or it
// would land in a chat or pane that didn't ask for it, or behind a dialog.
it.each<[string, (state: { owner: string; isEnabled: boolean }) => void]>([
  ['another chat', (state) => (state.owner = 'two')],
  ['another pane', (state) => (state.isEnabled = false)],
  ['a dialog', () => document.body.insertAdjacentHTML('beforeend', '<div role="dialog"></div>')],
])('gives the request up for %s', async (_case, change) => {
  const { state, show } = await requestWhileHidden()
  change(state)
  expect(await show()).toBe(false)
})

it('bounds the model button by the width of the composer', () => {
  // A width of 0 gives 240, the same as a wide composer of 400, and not the narrowest button.
  expect([0, 150, 300, 400].map(modelTriggerWidthFor)).toEqual([240, 72, 200, 240])
})
