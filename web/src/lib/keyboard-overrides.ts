/** Decides which of the user's chords apply: only safe ones, and never one for two commands that can run together. */
import type { AppKeyboardCommand } from '@shared/keyboard-commands'
import {
  type KeyboardBinding,
  keyboardBindings,
  type KeyboardScope,
  RESERVED_APP_MENU_COMBOS,
  RESERVED_BROWSER_COMBOS,
  resolveKeyboardBinding,
  TEXT_EDITING_COMBOS,
} from '@shared/keyboard-bindings'
import {
  type Chord,
  formatKeyCombo,
  keyCombosEqual,
  type KeyboardPlatform,
  parseKeyCombo,
  typesCharacterOnMac,
} from '@shared/keyboard-combo'

/** Command id to chord, as text. An older version, another system or a manual edit may have written anything here. */
export type KeyboardOverrides = Readonly<Record<string, string>>

export type KeyboardConflict =
  | { kind: 'none' | 'invalid' | 'reserved' | 'editing' | 'typing' | 'no-modifier' }
  | { kind: 'same-scope' | 'cross-scope'; collidesWith: AppKeyboardCommand }

export interface AppliedBinding {
  binding: KeyboardBinding
  overridden: boolean
  /** Why a saved chord is not in force. */
  ignored?: KeyboardConflict
  /** The command whose override took this default's chord. */
  shadowedBy?: AppKeyboardCommand
}

export const allowsSaving = ({ kind }: KeyboardConflict) => kind === 'none' || kind === 'cross-scope'

const canRunTogether = (a: KeyboardScope, b: KeyboardScope) =>
  a === b || (a !== 'mediaLightbox' && b !== 'mediaLightbox')

const collides = (a: KeyboardBinding, b: KeyboardBinding) =>
  a.command !== b.command && canRunTogether(a.scope, b.scope) && keyCombosEqual(a, b)

function unsafeKind(combo: Chord, scope: KeyboardScope, platform: KeyboardPlatform) {
  const text = formatKeyCombo(combo)
  if ([...RESERVED_BROWSER_COMBOS, ...RESERVED_APP_MENU_COMBOS[platform]].includes(text)) return 'reserved'
  if (TEXT_EDITING_COMBOS[platform].includes(text)) return 'editing'
  if (platform === 'mac' && typesCharacterOnMac(combo)) return 'typing'
  if (scope !== 'mediaLightbox' && !combo.mod && !combo.alt) return 'no-modifier'
  return undefined
}

/** Every command's binding, in the table's order. */
export function applyKeyboardOverrides(
  overrides: KeyboardOverrides,
  platform: KeyboardPlatform,
): AppliedBinding[] {
  const applied: AppliedBinding[] = []
  for (const row of keyboardBindings) {
    const standard = resolveKeyboardBinding(row, platform)
    const next = applyOverride(standard, overrides[row.command], platform)
    const earlier =
      next.overridden && applied.find((each) => each.overridden && collides(each.binding, next.binding))
    applied.push(
      earlier ? ignore(standard, { kind: 'same-scope', collidesWith: earlier.binding.command }) : next,
    )
  }
  return applied.map((each) => {
    const taker =
      !each.overridden && applied.find((other) => other.overridden && collides(other.binding, each.binding))
    return taker ? { ...each, shadowedBy: taker.binding.command } : each
  })
}

function applyOverride(
  standard: KeyboardBinding,
  text: string | undefined,
  platform: KeyboardPlatform,
): AppliedBinding {
  if (text === undefined) return { binding: standard, overridden: false }
  const combo = parseKeyCombo(text)
  if (!combo) return ignore(standard, { kind: 'invalid' })
  if (keyCombosEqual(combo, standard)) return { binding: standard, overridden: true }
  const kind = unsafeKind(combo, standard.scope, platform)
  if (kind) return ignore(standard, { kind })
  return { binding: { ...standard, ...combo, browser: 'intercept' }, overridden: true }
}

const ignore = (standard: KeyboardBinding, ignored: KeyboardConflict): AppliedBinding => ({
  binding: standard,
  overridden: false,
  ignored,
})

/** The bindings in the order in which the listener tries them: narrower scopes and the user's own chords first. */
export function inDispatchOrder(applied: readonly AppliedBinding[]): KeyboardBinding[] {
  const rank = ({ binding, overridden }: AppliedBinding) =>
    (binding.scope === 'mediaLightbox' ? 0 : 4) + (overridden ? 0 : 2) + (binding.scope === 'global' ? 1 : 0)
  return applied
    .filter(({ shadowedBy }) => !shadowedBy)
    .toSorted((a, b) => rank(a) - rank(b))
    .map(({ binding }) => binding)
}

/** Whether a command may get this chord, and what speaks against it. */
export function findKeyboardConflict(
  command: AppKeyboardCommand,
  combo: Chord,
  effective: readonly KeyboardBinding[],
  platform: KeyboardPlatform,
): KeyboardConflict {
  const scope = keyboardBindings.find((each) => each.command === command)?.scope
  if (!scope) return { kind: 'none' }
  const kind = unsafeKind(combo, scope, platform)
  if (kind) return { kind }
  const holders = effective.filter((each) => each.command !== command && keyCombosEqual(each, combo))
  const rival = holders.find((each) => canRunTogether(each.scope, scope))
  if (rival) return { kind: 'same-scope', collidesWith: rival.command }
  const [other] = holders
  return other ? { kind: 'cross-scope', collidesWith: other.command } : { kind: 'none' }
}
