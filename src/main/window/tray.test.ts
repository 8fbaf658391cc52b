/*
 * Reads the tray menu as the user would see it, through a fake tray that keeps the last menu it
 * was given. The label for computer access is also tested alone.
 */
import { expect, it, vi } from 'vitest'
import type { MenuItem } from '../platform'
import { fakePlatform } from '../platform/platform.fixtures'
import { createAppTray, desktopRuntimeTrayLabel, normalizeTrayBots } from './tray'

function openTray() {
  let items: MenuItem[] = []
  const createTray = () => ({ setMenu: (menu: MenuItem[]) => void (items = menu), popUp() {} })
  const openBotWorkspace = vi.fn()
  const tray = createAppTray(fakePlatform({ createTray }).platform, () => undefined, {
    reveal() {},
    installUpdate() {},
    openBotWorkspace,
    openSettingsRoute() {},
    quit() {},
  })
  tray.show()
  return {
    tray,
    openBotWorkspace,
    // Separators have no label and drop out; submenus aren't entered.
    labels: () => items.flatMap(({ label }) => label ?? []),
    items: () => items,
  }
}

it('offers the bots that the page names, and a downloaded update', () => {
  const { tray, openBotWorkspace, labels, items } = openTray()
  const rest = ['Settings', 'Computer access: Off', 'Quit Tavro']
  expect(labels()).toEqual(['Show Tavro', 'Bots', 'No Bots', ...rest])

  // The first id is trimmed and stands in for the blank name; the second and third entries have no
  // usable id and vanish.
  tray.setTrayBots([{ id: ' mira ', displayName: ' ' }, { id: 7 }, null, { id: 'juno', displayName: 'Juno' }])
  // Empty still means that an update is ready, just without a version to name; `undefined` would
  // hide the item.
  tray.setTrayUpdateVersion('')
  expect(labels()).toEqual(['Show Tavro', 'Restart to update', 'Bots', 'mira', 'Juno', ...rest])
  items()
    .find(({ label }) => label === 'mira')
    ?.click?.()
  expect(openBotWorkspace).toHaveBeenCalledWith('mira')

  tray.setTrayUpdateVersion('2.0.0')
  expect(labels()).toContain('Restart to update to 2.0.0')
  expect(normalizeTrayBots('mira')).toEqual([])
})

it.each([
  [undefined, 'Computer access: Off'],
  [{ enabled: true, status: 'stopped', runtimeName: 'Studio' }, 'Studio: Paused'],
  [{ enabled: true, status: 'connecting' }, 'Computer access: Connecting'],
])('shows %j as %s', (state, label) => {
  // Passes `undefined` through as it is, and fills in the device name for the other rows.
  expect(desktopRuntimeTrayLabel(state && { deviceName: 'host', ...state })).toBe(label)
})
