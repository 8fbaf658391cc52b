/*
 * Builds the application's menu as plain data and returns it, without touching the platform
 * itself. Most items name a role and carry no handler; the settings and close items call back
 * through the actions passed in. The system decides whether the application menu is included and
 * whether zooming in needs a second shortcut.
 */
import type { MenuItem, Platform } from '../platform'

export interface AppMenuActions {
  openTavroSettings: () => void
  /**
   * Runs for Close in the Window menu, which has no role, so what gets closed is up to this
   * callback.
   */
  closeCurrentTab: () => void
}

const separator: MenuItem = { type: 'separator' }
/**
 * Shared by the visible item and its hidden copy, so both keep the same role.
 */
const zoomIn: MenuItem = { role: 'zoomIn' }

export function buildAppMenu(
  os: Platform['os'],
  name: string,
  closeAccelerator: string | undefined,
  actions: AppMenuActions,
) {
  // Built on every system but used on mac alone, so elsewhere this menu has no settings item.
  const application: MenuItem = {
    label: name,
    submenu: [
      { role: 'about' },
      separator,
      { label: 'Tavro Settings...', click: actions.openTavroSettings },
      separator,
      { role: 'services' },
      separator,
      { role: 'hide' },
      { role: 'hideOthers' },
      { role: 'unhide' },
      separator,
      { role: 'quit' },
    ],
  }
  const menu: MenuItem[] = [
    ...(os === 'mac' ? [application] : []),
    {
      label: 'Edit',
      submenu: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    {
      label: 'View',
      submenu: [
        { role: 'reload' },
        { role: 'forceReload' },
        { role: 'toggleDevTools' },
        separator,
        { role: 'resetZoom' },
        zoomIn,
        // The standard item answers to Plus alone, which many keyboards have only with Shift.
        ...(os === 'mac' ? [] : [{ ...zoomIn, accelerator: 'CommandOrControl+=', visible: false }]),
        { role: 'zoomOut' },
        separator,
        { role: 'togglefullscreen' },
      ],
    },
    {
      label: 'Window',
      submenu: [
        { role: 'minimize' },
        { label: 'Close', accelerator: closeAccelerator, click: actions.closeCurrentTab },
      ],
    },
  ]
  return menu
}
