/** Keeps a terminal in the page's colours and the user's code font. */
import type { ITheme, Terminal } from '@xterm/xterm'
import { onScopeDispose, watch } from 'vue'
import { useSettingsStore } from '@/store/settings'

const DEFAULT_TERMINAL_FONT_FAMILY = 'Menlo, Monaco, "Courier New", monospace'

/**
 * Reads the CSS variables as they are at the time of the call, so it must run again after each
 * change of colours. A variable that is unset or blank gives the fallback.
 */
function readTheme(): ITheme {
  const style = getComputedStyle(document.documentElement)
  const color = (name: string, fallback: string) => style.getPropertyValue(name).trim() || fallback
  const background = color('--surface-editor', 'black')
  return {
    background,
    foreground: color('--terminal-foreground', 'white'),
    cursor: color('--terminal-cursor', 'white'),
    cursorAccent: background,
    selectionBackground: color('--terminal-selection', 'gray'),
  }
}

export function useTerminalLook(terminal: Terminal, fit: () => void) {
  const settings = useSettingsStore()
  let frame = 0

  // Without a chosen family the terminal gets its own default list rather than the stack from the
  // settings.
  function applyFont() {
    terminal.options.fontSize = settings.codeFontSizePx
    terminal.options.fontFamily = settings.codeFontFamily
      ? settings.codeFontStack
      : DEFAULT_TERMINAL_FONT_FAMILY
  }

  function applyTheme() {
    terminal.options.theme = readTheme()
  }

  applyFont()
  applyTheme()
  // Another font changes the size of a cell, so `fit` must come after `applyFont` to work with the
  // new measures.
  watch([() => settings.codeFontSizePx, () => settings.codeFontStack], () => {
    applyFont()
    fit()
  })
  watch([() => settings.resolvedColorMode, () => settings.colorScheme], () => {
    // Mode and scheme may change shortly after each other; the pending frame is replaced, so the
    // theme is read once. Waiting for the frame lets other updates of the same tick reach the
    // page's styles first.
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(applyTheme)
  })
  onScopeDispose(() => cancelAnimationFrame(frame))
}
