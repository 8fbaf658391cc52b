/*
 * Mounts one session row and checks what it emits for a gesture, how selection mode changes that,
 * and how it labels where a session comes from. mountRow injects the agents and the selection that
 * the panel otherwise provides, and rowOf finds the element that takes the gestures. Pinia is set
 * up anew before each test, and a row gets a selection of its own unless the test passes one.
 */
import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { i18n } from '@/i18n'
import type { SessionSummary } from '@/store/chat/types'
import { SessionBotAgentsKey, SessionSelectionKey } from './session-context'
import SessionItem from './session-item.vue'
import { createSessionSelection } from './session-selection'

beforeEach(() => setActivePinia(createPinia()))

const agents = shallowRef([{ id: 'a', metadata: { provider: 'claude-code' } }])
/**
 * The default selection is created per call, so what one row selects can't leak into the next.
 */
const mountRow = (session: Partial<SessionSummary> = {}, selection = createSessionSelection()) =>
  mount(SessionItem, {
    props: { session: { id: 's', title: 'Plan', ...session }, isActive: false, streaming: false },
    global: {
      plugins: [i18n],
      provide: { [SessionBotAgentsKey as symbol]: agents, [SessionSelectionKey as symbol]: selection },
    },
  })
const rowOf = (item: ReturnType<typeof mountRow>) => item.get('[data-slot=sidebar-session-row]')

// Modifiers matter differently by key: Enter with Shift does nothing, while Space with Control
// still selects.
it.each<[string, string, object, string[]]>([
  ['a click', 'click', {}, ['select']],
  ['a click with Control', 'click', { ctrlKey: true }, ['openNewTab']],
  ['a click with Command', 'click', { metaKey: true }, ['openNewTab']],
  ['a middle click', 'auxclick', { button: 1 }, ['openNewTab']],
  ['Enter', 'keydown', { key: 'Enter' }, ['select']],
  ['Enter with Shift', 'keydown', { key: 'Enter', shiftKey: true }, []],
  ['Space with Control', 'keydown', { key: ' ', ctrlKey: true }, ['select']],
])('answers %s', async (_gesture, event, options, emitted) => {
  const item = mountRow()
  await rowOf(item).trigger(event, options)
  // Test Utils also records native events such as the click itself, so the list is narrowed to the
  // two that the row emits on purpose.
  expect(Object.keys(item.emitted()).filter((name) => name === 'select' || name === 'openNewTab')).toEqual(
    emitted,
  )
})

it.each<[string, string, object, boolean]>([
  ['a click with Control', 'click', { ctrlKey: true }, true],
  ['Space', 'keydown', { key: ' ' }, true],
  ['a middle click', 'auxclick', { button: 1 }, false],
  ['a right click', 'contextmenu', {}, false],
])('opens nothing in selection mode for %s', async (_gesture, event, options, isSelected) => {
  const selection = createSessionSelection()
  // Selecting another session turns selection mode on and leaves this row unselected, so a gesture
  // that toggles it must end at true.
  selection.select('another')
  const item = mountRow({}, selection)
  const row = rowOf(item)
  await row.trigger(event, options)
  expect(row.attributes()).toMatchObject({ role: 'checkbox', 'aria-checked': String(isSelected) })
  expect(row.attributes()).not.toHaveProperty('data-menu-open')
  expect([item.emitted('select'), item.emitted('openNewTab')]).toEqual([undefined, undefined])
})

it('opens its menu for a finger that rests on it', async () => {
  vi.useFakeTimers()
  const row = rowOf(mountRow())
  // The fake timers have to be in place before the finger goes down, or the wait would run on the
  // real clock.
  await row.trigger('pointerdown', { pointerType: 'touch', isPrimary: true })
  await vi.advanceTimersByTimeAsync(500)
  // Real timers return before the check, so that a failure here doesn't leave fake ones to later
  // tests.
  vi.useRealTimers()
  expect(row.attributes()).toHaveProperty('data-menu-open')
})

it('leaves keys on its actions button to the button', async () => {
  const row = mountRow()
  // The key event bubbles from the button up to the row, which must not take it for its own Enter.
  await row.get('button').trigger('keydown', { key: 'Enter' })
  expect(row.emitted('select')).toBeUndefined()
})

// An agent is named by its provider when its id is among the injected agents, and is plainly
// "Agent" otherwise. A title of blanks counts as none.
it.each<[string, Partial<SessionSummary>, string | undefined, string]>([
  ['an agent', { runtime_type: 'acp_agent', bot_agent_id: 'a' }, 'Claude Code', 'Plan — Claude Code'],
  ['an unknown agent', { type: 'acp_agent' }, 'Agent', 'Plan — Agent'],
  ['a schedule', { type: 'schedule' }, 'Schedule', 'Plan'],
  [
    'a messaging platform',
    { channel_type: 'telegram', route_metadata: { conversation_handle: '@anna' } },
    undefined,
    'Plan — @anna',
  ],
  ['nothing it knows', { title: ' ' }, undefined, 'Untitled Session'],
])('marks a session of %s', (_origin, session, mark, tooltip) => {
  const row = mountRow(session)
  // Without a mark there must be no labelled image at all, as for the messaging session, whose
  // handle is expected in the tooltip.
  expect(row.findAll('[role=img]').map((image) => image.attributes('aria-label'))).toEqual(mark ? [mark] : [])
  expect(rowOf(row).attributes('title')).toBe(tooltip)
})
