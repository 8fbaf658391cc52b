import { watchEffect } from 'vue'
import type { Router } from 'vue-router'
import type { ShellApi } from '@shared/bridge'
import { toMenuAccelerator } from '@shared/keyboard-combo'
import { enterActiveTab } from '@/composables/enter-active-tab'
import { type AppKeyboardCommand, createKeyboardCommandRegistry } from '@/lib/keyboard-commands'
import { canDispatchKeyboardCommand, selectActiveKeyboardBindings } from '@/lib/keyboard-gate'
import { connectBrowserKeyboardShortcutsLive, findKeyboardShortcut } from '@/lib/keyboard-listener'
import { detectPlatform } from '@/lib/keyboard-platform'
import { useKeyboardShortcutsStore } from '@/store/keyboard-shortcuts'
import { isSettingsPath } from '@/utils/paths'

/** The part of the workbench that the keyboard uses. */
export interface WorkspaceTabs {
  /** Empty while no tab is open. */
  readonly activeId?: string | null
  requestCloseTab(id: string): unknown
}

/** Connects commands, keys and the shell's menu for the page's life. Needs the store registry to be installed. */
export function startKeyboard(router: Router, tabs: WorkspaceTabs, shell?: ShellApi) {
  const route = router.currentRoute
  const registry = createKeyboardCommandRegistry((command) =>
    canDispatchKeyboardCommand(command, route.value, document, Boolean(tabs.activeId)),
  )
  registry.register('close-current-workspace-tab', () => {
    if (!tabs.activeId) return false
    tabs.requestCloseTab(tabs.activeId)
    enterActiveTab()
    return true
  })
  registry.register('open-settings', () => {
    if (!isSettingsPath(route.value.path)) router.push('/settings').catch(() => {})
    return true
  })

  /** Without a tab to close, the same key closes the window. A browser's own window is not ours to close. */
  function closeWindowWhenNoTab(command: AppKeyboardCommand): boolean {
    if (!shell || command !== 'close-current-workspace-tab') return false
    shell.window.closeSelf().catch((error: unknown) => console.error('failed to close the window', error))
    return true
  }
  if (shell) registry.connect(shell.window, closeWindowWhenNoTab)

  const shortcuts = useKeyboardShortcutsStore()
  const platform = detectPlatform()
  connectBrowserKeyboardShortcutsLive(
    { dispatch: (command) => registry.dispatch(command) || closeWindowWhenNoTab(command) },
    (event) => {
      const bindings = shortcuts.effectiveBindings.filter(({ browser }) => shell || browser === 'intercept')
      // Looking for open dialogs takes a while on a long page: not at every letter typed.
      return findKeyboardShortcut(event, bindings, platform) ? selectActiveKeyboardBindings(bindings) : []
    },
  )
  if (shell) {
    watchEffect(() => {
      const inMenu = shortcuts.effectiveBindings.filter(({ desktop }) => desktop === 'menu')
      const accelerators = Object.fromEntries(inMenu.map((each) => [each.command, toMenuAccelerator(each)]))
      shell.desktop.setMenuAccelerators(accelerators).catch((error: unknown) => {
        console.warn('failed to push menu accelerators to main', error)
      })
    })
  }
  return registry
}
