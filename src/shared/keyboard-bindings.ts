/** The one table of commands and their chords, for the page, the web edition and the shell's native menu. */
import { type AppKeyboardCommand, appKeyboardCommands } from './keyboard-commands'
import { type Chord, chord, type KeyboardPlatform, type KeyCombo, toMenuAccelerator } from './keyboard-combo'

/** Where a command runs. Lightbox commands never run at the same time as the others. */
export type KeyboardScope = 'global' | 'workspace' | 'mediaLightbox'

export interface KeyboardBinding extends Chord {
  command: AppKeyboardCommand
  /** Replaces the chord on one platform. */
  mac?: KeyCombo
  win?: KeyCombo
  linux?: KeyCombo
  /** The native menu carries the chord as an accelerator. */
  desktop?: 'menu'
  /** Whether the page takes the chord from an ordinary browser, or leaves it to the browser. */
  browser: 'intercept' | 'passthrough'
  scope: KeyboardScope
  /** Names the label among the texts under "settings.keyboard.commands". */
  i18nKey: keyof typeof appKeyboardCommands
  /** A held key runs the command again and again. */
  repeat?: boolean
  /** The chord reaches the page even while a terminal has the keyboard. */
  escapesTerminal?: boolean
}

type Row = { keys: string; mac?: string } & Omit<Partial<KeyboardBinding>, 'mac' | keyof Chord>

const rows: Record<keyof typeof appKeyboardCommands, Row> = {
  closeCurrentWorkspaceTab: { keys: 'Mod+w', desktop: 'menu', browser: 'passthrough' },
  saveActiveFile: { keys: 'Mod+s' },
  toggleSidebar: { keys: 'Mod+b' },
  openSettings: { keys: 'Mod+k', scope: 'global' },
  newChatSession: { keys: 'Alt+Shift+n', mac: 'Mod+Alt+n' },
  focusChatInput: { keys: 'Alt+Shift+Enter', mac: 'Mod+Alt+Enter', escapesTerminal: true },
  showSessions: { keys: 'Alt+Shift+1', mac: 'Mod+Alt+1', escapesTerminal: true },
  showFiles: { keys: 'Alt+Shift+2', mac: 'Mod+Alt+2', escapesTerminal: true },
  showSchedule: { keys: 'Alt+Shift+3', mac: 'Mod+Alt+3', escapesTerminal: true },
  showZindra: { keys: 'Alt+Shift+4', mac: 'Mod+Alt+4', escapesTerminal: true },
  nextWorkspaceTab: { keys: 'Alt+Shift+PageDown', mac: 'Mod+Alt+]', repeat: true, escapesTerminal: true },
  previousWorkspaceTab: { keys: 'Alt+Shift+PageUp', mac: 'Mod+Alt+[', repeat: true, escapesTerminal: true },
  splitWorkspaceRight: { keys: 'Alt+Shift+r', mac: 'Mod+Alt+.' },
  splitWorkspaceBelow: { keys: 'Alt+Shift+b', mac: 'Mod+Alt+,' },
  newTerminal: { keys: 'Alt+Shift+x', mac: 'Mod+Alt+x' },
  newBrowser: { keys: 'Alt+Shift+o', mac: 'Mod+Alt+o' },
  closeMediaLightbox: { keys: 'Escape', scope: 'mediaLightbox' },
  mediaLightboxPrev: { keys: 'ArrowLeft', scope: 'mediaLightbox', repeat: true },
  mediaLightboxNext: { keys: 'ArrowRight', scope: 'mediaLightbox', repeat: true },
}

/**
 * All bindings, in the order of the shortcuts page. If two overrides have the same chord, the earlier command gets it.
 */
export const keyboardBindings: readonly KeyboardBinding[] = Object.entries(appKeyboardCommands).map(
  ([name, command]) => {
    const i18nKey = name as keyof typeof appKeyboardCommands
    const { keys, mac, ...rest } = rows[i18nKey]
    return {
      command,
      i18nKey,
      scope: 'workspace',
      browser: 'intercept',
      ...rest,
      ...chord(keys),
      ...(mac && { mac: chord(mac) }),
    }
  },
)

export function resolveKeyboardBinding(
  binding: KeyboardBinding,
  platform: KeyboardPlatform,
): KeyboardBinding {
  const { mac, win, linux, ...common } = binding
  return { ...common, ...{ mac, win, linux }[platform] }
}

/** The default accelerator in the menu, until the page sends the user's own. */
export function acceleratorForCommand(command: string): string | undefined {
  const binding = keyboardBindings.find((each) => each.command === command)
  return binding && toMenuAccelerator(binding)
}

/** The browser or the system takes these chords, so that no page hears them. */
export const RESERVED_BROWSER_COMBOS = ['Mod+w', 'Mod+q', 'Mod+t', 'Mod+n']

/** Standard items of the native menu. */
const SHARED_APP_MENU_COMBOS = [
  'Mod+r',
  'Mod+Shift+r',
  'Mod+m',
  'Mod+0',
  'Mod+=',
  'Mod+Plus',
  'Mod+Shift+Plus',
  'Mod+-',
]
const otherMenus = [...SHARED_APP_MENU_COMBOS, 'Mod+Shift+i', 'F11']
export const RESERVED_APP_MENU_COMBOS: Record<KeyboardPlatform, string[]> = {
  mac: [...SHARED_APP_MENU_COMBOS, 'Mod+h', 'Mod+Alt+h', 'Mod+Alt+i'],
  win: otherMenus,
  linux: otherMenus,
}

const sharedTextEditing = ['Mod+c', 'Mod+v', 'Mod+x', 'Mod+z', 'Mod+Shift+z', 'Mod+a']
export const TEXT_EDITING_COMBOS: Record<KeyboardPlatform, string[]> = {
  mac: sharedTextEditing,
  win: [...sharedTextEditing, 'Mod+y'],
  linux: sharedTextEditing,
}
