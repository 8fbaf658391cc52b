/*
 * Builds the tray menu from three things: the page's bots, the state of the computer's runtime and
 * a downloaded update. The bots and the update are kept here and the menu is rebuilt when they are
 * set, while the runtime's state is asked for at each build. No menu is ever patched; a new one
 * replaces it as a whole.
 */
import { trimmedText } from '../../shared/records'
import type { DesktopRuntimeState, TrayBot } from '../../shared/bridge'
import { DESKTOP_PRODUCT_NAME } from './chat-window'
import type { MenuItem, Platform, Tray } from '../platform'

/**
 * Each inner list becomes one block of the Settings submenu, with a separator before it.
 */
const SETTINGS_TRAY_GROUPS: [label: string, route: string][][] = [
  [
    ['Bots', '/settings/bots'],
    ['Providers', '/settings/providers'],
    ['Computers', '/settings/runtimes'],
    ['Zindra', '/settings/zindra'],
  ],
  [
    ['General', '/settings/people'],
    ['Usage', '/settings/usage'],
    ['Billing', '/settings/billing'],
  ],
  [
    ['Account', '/settings/profile'],
    ['Appearance', '/settings/appearance'],
    ['Keyboard Shortcuts', '/settings/keyboard'],
    ['About', '/settings/about'],
  ],
]

const separator: MenuItem = { type: 'separator' }

/** The page's list of bots, without invalid entries. */
export function normalizeTrayBots(payload: unknown): TrayBot[] {
  if (!Array.isArray(payload)) return []
  return payload.flatMap((entry: unknown) => {
    // The fallback keeps a null entry from throwing here; it then has no id and is left out.
    const { id, displayName } = (entry ?? {}) as Record<keyof TrayBot, unknown>
    const botId = trimmedText(id)
    const name = trimmedText(displayName)
    // An entry needs an id but no name: ' mira ' with a blank name becomes 'mira' for both. Order
    // and duplicates stay as the page sent them.
    return botId ? [{ id: botId, displayName: name || botId }] : []
  })
}

export function desktopRuntimeTrayLabel(state: DesktopRuntimeState | undefined): string {
  if (!state?.enabled) return 'Computer access: Off'
  // The one status shown under another word; the others just get a capital letter, so 'connecting'
  // with the runtime name 'Studio' reads 'Studio: Connecting'.
  const status = state.status === 'stopped' ? 'paused' : state.status
  return `${state.runtimeName || 'Computer access'}: ${status.charAt(0).toUpperCase()}${status.slice(1)}`
}

export interface TrayState {
  bots: readonly TrayBot[]
  runtime: DesktopRuntimeState | undefined
  /** A downloaded update: its version, or empty when it carries none. */
  updateVersion: string | undefined
}

export interface TrayActions {
  reveal: () => void
  installUpdate: () => void
  openBotWorkspace: (botId: string) => void
  openSettingsRoute: (route: string) => void
  quit: () => void
}

function buildTrayMenu({ bots, runtime, updateVersion }: TrayState, actions: TrayActions): MenuItem[] {
  const botItems = bots.map(({ id, displayName }) => ({
    label: displayName,
    click: () => actions.openBotWorkspace(id),
  }))
  const settingsItem = ([label, route]: [string, string]) => ({
    label,
    click: () => actions.openSettingsRoute(route),
  })
  // Put into the menu only when `updateVersion` isn't `undefined`. '2.0.0' gives 'Restart to
  // update to 2.0.0', and an empty version leaves the ending off.
  const update = {
    label: `Restart to update${updateVersion ? ` to ${updateVersion}` : ''}`,
    click: actions.installUpdate,
  }
  return [
    { label: `Show ${DESKTOP_PRODUCT_NAME}`, click: actions.reveal },
    ...(updateVersion === undefined ? [] : [update, separator]),
    separator,
    { label: 'Bots', enabled: false },
    ...(botItems.length ? botItems : [{ label: 'No Bots', enabled: false }]),
    separator,
    {
      label: 'Settings',
      submenu: [
        settingsItem(['All Settings', '/settings']),
        ...SETTINGS_TRAY_GROUPS.flatMap((group) => [separator, ...group.map(settingsItem)]),
      ],
    },
    separator,
    { label: desktopRuntimeTrayLabel(runtime), enabled: false },
    separator,
    { label: `Quit ${DESKTOP_PRODUCT_NAME}`, click: actions.quit },
  ]
}

export type AppTray = ReturnType<typeof createAppTray>

/** The application's icon in the system's tray, with its menu. Does nothing on a desktop without a tray. */
export function createAppTray(
  platform: Platform,
  runtimeState: () => DesktopRuntimeState | undefined,
  actions: TrayActions,
) {
  // Unset until `show` has run, and for good where the platform has no tray. The setters still
  // store their values then, and the first menu picks them up.
  let appTray: Tray | undefined
  let trayBots: readonly TrayBot[] = []
  let trayUpdateVersion: string | undefined

  function setTrayMenu() {
    // Nothing here watches the runtime, so whoever changes its state has to call `setTrayMenu` for
    // the label to follow.
    const state = { bots: trayBots, runtime: runtimeState(), updateVersion: trayUpdateVersion }
    appTray?.setMenu(buildTrayMenu(state, actions))
  }

  function showTrayMenu() {
    // Built again just before it opens, so that the runtime's label is current.
    setTrayMenu()
    appTray?.popUp()
  }

  return {
    show() {
      appTray = platform.createTray?.(DESKTOP_PRODUCT_NAME, showTrayMenu)
      setTrayMenu()
    },
    setTrayMenu,
    setTrayBots(payload: unknown) {
      trayBots = normalizeTrayBots(payload)
      setTrayMenu()
    },
    setTrayUpdateVersion(version: string | undefined) {
      // Spares a rebuild when the version is the same; `undefined` and an empty version count as
      // different.
      if (version === trayUpdateVersion) return
      trayUpdateVersion = version
      setTrayMenu()
    },
  }
}
