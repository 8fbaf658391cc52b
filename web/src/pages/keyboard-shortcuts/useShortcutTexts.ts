/*
 * Turns command ids, chords and conflicts into translated text for the current platform. Conflict
 * texts build on command names, so a collision is reported with the label of the other command.
 */
import { useI18n } from 'vue-i18n'
import { keyboardBindings } from '@shared/keyboard-bindings'
import { type Chord, displayKeyCombo } from '@shared/keyboard-combo'
import type { KeyboardConflict } from '@/lib/keyboard-overrides'
import { detectPlatform } from '@/lib/keyboard-platform'

/**
 * Keyed by the kind of conflict. "none" and "invalid" have no entry and must be sorted out before
 * the lookup.
 */
const CONFLICT_TEXTS = {
  reserved: 'reservedError',
  editing: 'editingError',
  typing: 'typingError',
  'no-modifier': 'noModifierError',
  'same-scope': 'sameScopeError',
  'cross-scope': 'crossScopeWarn',
}

/** Texts about shortcuts: a command's name, a chord's keys, and the reason against a chord. */
export function useShortcutTexts() {
  const { t } = useI18n()
  const platform = detectPlatform()

  function nameOf(command: string): string {
    const binding = keyboardBindings.find((each) => each.command === command)
    // An unknown command is shown by its id.
    return binding ? t(`settings.keyboard.commands.${binding.i18nKey}.label`) : command
  }

  const keyLabelsOf = (chord: Chord) => displayKeyCombo(chord, platform)

  return {
    nameOf,
    keyLabelsOf,
    // "Ctrl" and "K" become "Ctrl+K"; on a Mac the labels follow each other directly.
    chordText: (chord: Chord) => keyLabelsOf(chord).join(platform === 'mac' ? '' : '+'),
    /** Empty when there is no conflict. */
    conflictText(conflict: KeyboardConflict): string {
      if (conflict.kind === 'none' || conflict.kind === 'invalid') return ''
      // Only some kinds name another command; the rest pass an empty one.
      const command = 'collidesWith' in conflict ? nameOf(conflict.collidesWith) : ''
      return t(`settings.keyboard.dialog.${CONFLICT_TEXTS[conflict.kind]}`, { command })
    },
  }
}
