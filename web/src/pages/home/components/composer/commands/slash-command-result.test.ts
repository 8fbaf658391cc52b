import { expect, it, vi } from 'vitest'
import type { CommandResultItem } from '@/store/chat/types'
import { handleListKey } from '../../../composables/commands/list-keys'
import {
  commandResultPresentation,
  isCommandResultItemVisible,
  resolveCommandResultSelection,
} from './slash-command-result'

const row = (kind: string, id: string, title = '', description?: string) =>
  ({ kind, id, title, description }) as CommandResultItem

it.each([
  [row('quick_action', 'help', '/help'), undefined],
  [
    row(' Quick_Action', 'skill.list', 'Skills'),
    { kind: 'quick_action', id: 'skill.list', text: '/skill list' },
  ],
  [row('quick_action', '', ' /new '), { kind: 'quick_action', id: '/new', text: '/new' }],
  [row('quick_action', 'constructor', 'Other'), undefined],
  [row('skill', ' notes ', 'Notes'), { kind: 'skill', id: 'notes', title: 'Notes' }],
  [row('skill', 'notes', ' '), undefined],
  [row('runtime_mode', ' fix '), { kind: 'runtime_permission', modeId: ' fix ' }],
  [row('banner', 'a', '/a'), undefined],
])('in the panel of /help, %j picks %j', (item, selection) => {
  expect(resolveCommandResultSelection(item, 'help')).toEqual(selection)
  expect(isCommandResultItemVisible(item, 'help')).toBe(selection !== undefined)
})

it('shows the mode in force as such, and lets nobody pick it', () => {
  const texts = {
    modesTitle: 'Modes',
    modesText: 'Choose',
    changedTitle: 'Changed',
    changedText: 'Done',
    currentMode: 'Now',
  }
  const current = row('runtime_mode_current', 'a', 'Ask', ' Asks first ')
  expect(commandResultPresentation({ kind: 'permission_modes', items: [current] }, texts)).toMatchObject({
    title: 'Modes',
    text: 'Choose',
    items: [{ description: 'Now · Asks first' }],
  })
  expect([isCommandResultItemVisible(current), resolveCommandResultSelection(current)]).toEqual([
    true,
    undefined,
  ])
})

it.each<[KeyboardEventInit, boolean, string | undefined]>([
  [{ key: 'ArrowUp' }, false, 'navigate'],
  [{ key: 'Enter' }, true, 'select'],
  [{ key: 'Enter' }, false, undefined],
  [{ key: 'Enter', ctrlKey: true }, true, undefined],
  [{ key: 'Enter', shiftKey: true }, true, undefined],
  [{ key: 'Enter', isComposing: true }, true, undefined],
  [{ key: 'Escape' }, false, 'dismiss'],
  [{ key: 'Escape', isComposing: true }, false, undefined],
])('gives %j (highlight: %s) to %s', (init, hasHighlight, taker) => {
  const takers = { navigate: vi.fn(), select: vi.fn(), dismiss: vi.fn() }
  const event = new KeyboardEvent('keydown', { ...init, cancelable: true })
  expect(handleListKey(event, { list: { ...takers, hasHighlight }, dismiss: takers.dismiss })).toBe(!!taker)
  expect(Object.entries(takers).find(([, take]) => take.mock.calls.length > 0)?.[0]).toBe(taker)
  expect(event.defaultPrevented).toBe(!!taker)
})
