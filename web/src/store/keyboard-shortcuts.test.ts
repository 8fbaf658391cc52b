/*
 * Runs the shortcut store on a record placed in localStorage and a mocked platform, then reads
 * back which chords apply, are ignored or are shadowed. A call of startPage stands for a page
 * load: the mock and the record come first, and the new Pinia makes the store set itself up again,
 * which is when it asks for the platform. Many expectations rest on the default chords, such as
 * Mod+b for toggle-sidebar.
 */
import { createPinia, setActivePinia } from 'pinia'
import { describe, expect, it, vi } from 'vitest'
import type { KeyboardPlatform } from '@shared/keyboard-combo'
import * as keyboardPlatform from '@/lib/keyboard-platform'
import { useKeyboardShortcutsStore } from './keyboard-shortcuts'

const KEY = 'keyboard-shortcuts-overrides'

function startPage(saved: unknown, platform: KeyboardPlatform = 'win') {
  vi.spyOn(keyboardPlatform, 'detectPlatform').mockReturnValue(platform)
  // Text goes in as it is, so that a case can store something that isn't valid JSON.
  localStorage.setItem(KEY, typeof saved === 'string' ? saved : JSON.stringify(saved))
  setActivePinia(createPinia())
  return useKeyboardShortcutsStore()
}

describe('a saved shortcut that can not hold here', () => {
  it.each([
    ['open-settings', 'Mod+w', 'win', 'reserved'],
    ['open-settings', 'F11', 'win', 'reserved'],
    ['open-settings', 'Mod+h', 'mac', 'reserved'],
    ['open-settings', 'Mod+y', 'win', 'editing'],
    ['show-files', 'Shift+k', 'win', 'no-modifier'],
    ['show-files', 'Alt+e', 'mac', 'typing'],
    ['show-files', 'Mod++', 'win', 'invalid'],
    ['show-files', 5, 'win', 'invalid'],
  ] as const)('%s on %s (%s) is ignored as %s', (command, combo, platform, kind) => {
    const shortcuts = startPage({ [command]: combo }, platform)
    expect(shortcuts.ignoredOverrides).toEqual({ [command]: { kind } })
    // Ignored doesn't mean removed: the entry still counts as an override while the default is in
    // effect.
    expect(shortcuts.isOverridden(command)).toBe(true)
    // The second startPage replaces the record and the Pinia, so it has to come after the reads
    // from the first store.
    expect(shortcuts.getEffectiveCombo(command)).toEqual(startPage({}, platform).getEffectiveCombo(command))
  })

  it.each([
    ['Alt+F5', 'mac'],
    ['Alt+e', 'win'],
    ['Mod+h', 'win'],
  ] as const)('is not %s (%s)', (combo, platform) => {
    expect(startPage({ 'show-files': combo }, platform).ignoredOverrides).toEqual({})
  })
})

it('lets the earlier command keep a chord that two were given', () => {
  // The record names new-terminal first, yet show-files keeps the chord: the place in the record
  // doesn't decide.
  const shortcuts = startPage({ 'new-terminal': 'Mod+j', 'show-files': 'Mod+j' })
  expect(shortcuts.ignoredOverrides).toEqual({
    'new-terminal': { kind: 'same-scope', collidesWith: 'show-files' },
  })
  expect(shortcuts.getEffectiveCombo('new-terminal')).toMatchObject({ key: 'x', alt: true, shift: true })
})

it('switches a default off while another command has its chord', () => {
  const shortcuts = startPage({})
  expect(shortcuts.setBinding('split-workspace-right', 'Mod+b')).toEqual({
    kind: 'same-scope',
    collidesWith: 'toggle-sidebar',
  })
  // The refused chord has left nothing behind.
  expect(shortcuts.overrides).toEqual({})

  shortcuts.setBinding('toggle-sidebar', 'cmd+SHIFT+K')
  expect(JSON.parse(localStorage.getItem(KEY)!)).toEqual({ 'toggle-sidebar': 'Mod+Shift+k' })
  shortcuts.setBinding('split-workspace-right', 'Mod+b')
  // The default Mod+b comes back to toggle-sidebar, but split-workspace-right has saved that chord
  // by now. The saved one wins, so toggle-sidebar has no chord in effect and is still listed in
  // allBindings.
  shortcuts.resetBinding('toggle-sidebar')
  expect(shortcuts.shadowedDefaults).toEqual({ 'toggle-sidebar': 'split-workspace-right' })
  expect(shortcuts.getEffectiveCombo('toggle-sidebar')).toBeUndefined()
  expect(shortcuts.allBindings.map(({ command }) => command)).toContain('toggle-sidebar')

  shortcuts.resetAll()
  expect(shortcuts.getEffectiveCombo('toggle-sidebar')).toMatchObject({ key: 'b', mod: true })
})

it('lets the lightbox share a chord with the workbench, and asks it first', () => {
  const shortcuts = startPage({})
  // Unlike a same-scope conflict, this verdict doesn't stop the chord from being saved.
  const verdict = shortcuts.setBinding('media-lightbox-next', 'Alt+Shift+1')
  expect(verdict).toEqual({ kind: 'cross-scope', collidesWith: 'show-sessions' })
  const sharing = shortcuts.effectiveBindings.filter(({ key }) => key === '1')
  expect(sharing.map(({ command }) => command)).toEqual(['media-lightbox-next', 'show-sessions'])
})

it.each(['{', 'null', '"text"', '["Mod+j"]'])('starts with the defaults when the record is %s', (saved) => {
  expect(startPage(saved).overrides).toEqual({})
})
