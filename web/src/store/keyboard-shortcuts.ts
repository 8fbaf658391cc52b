/*
 * Keeps the saved chords as text by command and derives the rest from them. `applied` lays the
 * record over the defaults for this platform, and the lists, the ignored entries and the shadowed
 * defaults are computed from it, so they follow a write to `overrides`. Changes replace the whole
 * record instead of altering it in place. setBinding judges a chord before it writes, while the
 * resets only take entries away.
 */
import { defineStore } from 'pinia'
import { computed } from 'vue'
import type { AppKeyboardCommand } from '@shared/keyboard-commands'
import { comboFromBinding, formatKeyCombo, type KeyCombo, parseKeyCombo } from '@shared/keyboard-combo'
import {
  allowsSaving,
  applyKeyboardOverrides,
  findKeyboardConflict,
  inDispatchOrder,
  type KeyboardConflict,
  type KeyboardOverrides,
} from '@/lib/keyboard-overrides'
import { detectPlatform } from '@/lib/keyboard-platform'
import { useStoredValue } from '@/utils/stored-value'
import { asRecord, asText, parseJson } from '@/utils/records'

/** The user's keyboard shortcuts on this device. One that can't be used on this platform stays saved. */
export const useKeyboardShortcutsStore = defineStore('keyboard-shortcuts', () => {
  const platform = detectPlatform()
  const overrides = useStoredValue('keyboard-shortcuts-overrides', {
    read: readOverrides,
    write: JSON.stringify,
  })

  const applied = computed(() => applyKeyboardOverrides(overrides.value, platform))
  const allBindings = computed(() => applied.value.map(({ binding }) => binding))
  const effectiveBindings = computed(() => inDispatchOrder(applied.value))
  const ignoredOverrides = computed(() => byCommand(({ ignored }) => ignored))
  const shadowedDefaults = computed(() => byCommand(({ shadowedBy }) => shadowedBy))

  function byCommand<Value>(pick: (entry: (typeof applied.value)[number]) => Value | undefined) {
    const entries = applied.value.map((entry) => [entry.binding.command, pick(entry)] as const)
    // Commands without a value are left out, so an empty object means that nothing is ignored or
    // shadowed.
    return Object.fromEntries(entries.filter(([, value]) => value)) as Partial<
      Record<AppKeyboardCommand, Value>
    >
  }

  // Undefined when the command has no chord in effect, as when another command has taken its
  // default.
  function getEffectiveCombo(command: AppKeyboardCommand): KeyCombo | undefined {
    const binding = effectiveBindings.value.find((each) => each.command === command)
    return binding && comboFromBinding(binding)
  }

  const isOverridden = (command: AppKeyboardCommand) => Object.hasOwn(overrides.value, command)

  // Compares with the chords in effect, not with the defaults: Mod+b is free for another command
  // once toggle-sidebar has moved to Mod+Shift+k.
  const detectConflict = (command: AppKeyboardCommand, combo: KeyCombo) =>
    findKeyboardConflict(command, combo, effectiveBindings.value, platform)

  function detectConflictFromString(command: AppKeyboardCommand, text: string): KeyboardConflict {
    const combo = parseKeyCombo(text)
    return combo ? detectConflict(command, combo) : { kind: 'invalid' }
  }

  /** Saves the chord if the verdict allows it. */
  function setBinding(command: AppKeyboardCommand, text: string): KeyboardConflict {
    const verdict = detectConflictFromString(command, text)
    const combo = parseKeyCombo(text)
    if (combo && allowsSaving(verdict)) {
      // Formatting gives one spelling: "cmd+SHIFT+K" is saved as "Mod+Shift+k".
      overrides.value = { ...overrides.value, [command]: formatKeyCombo(combo) }
    }
    // A verdict can come back although the chord was saved, as with a cross-scope one. Callers
    // can't take it for a refusal.
    return verdict
  }

  function resetBinding(command: AppKeyboardCommand) {
    const { [command]: _removed, ...others } = overrides.value
    overrides.value = others
  }

  function resetAll() {
    overrides.value = {}
  }

  return {
    overrides,
    allBindings,
    effectiveBindings,
    ignoredOverrides,
    shadowedDefaults,
    getEffectiveCombo,
    isOverridden,
    detectConflict,
    detectConflictFromString,
    setBinding,
    resetBinding,
    resetAll,
  }
})

/** An unreadable record counts as empty; an entry that isn't text becomes one that can't be parsed. */
function readOverrides(text: string | null): KeyboardOverrides {
  const record = asRecord(parseJson(text))
  return Object.fromEntries(Object.entries(record).map(([command, combo]) => [command, asText(combo)]))
}
