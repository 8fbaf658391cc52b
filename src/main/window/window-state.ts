/*
 * Keeps the chat window's placement in a JSON file and turns it back into options for opening a
 * window. Reads go through one copy in memory; a placement change replaces its chat member and
 * writes the whole object out. Saved values count as unknown until checked, and a failed read is
 * logged and leaves the defaults in force.
 */
import { asRecord } from '../../shared/records'
import { readJsonFile, writeJsonFile } from '../json-file'
import type { AppWindow, Size, WindowPlacement } from '../platform'

export const CHAT_DEFAULTS = { width: 1280, height: 800, minWidth: 960, minHeight: 600 }

type WindowStates = Record<string, unknown>

/** Remembers the window's size between runs. The file is read once; members that aren't ours survive. */
export function createWindowStates(path: string) {
  let windowStatesCache: WindowStates | undefined

  function readWindowStates(): WindowStates {
    if (windowStatesCache) return windowStatesCache
    let parsed: unknown
    try {
      parsed = readJsonFile(path)
    } catch (error) {
      console.error('failed to read desktop window state', error)
    }
    windowStatesCache = asRecord(parsed) as WindowStates
    return windowStatesCache
  }

  function writeWindowState(state: WindowPlacement) {
    // The cache changes before the write, so after a failed write later reads still see the new
    // placement.
    windowStatesCache = { ...readWindowStates(), chat: state }
    writeJsonFile(path, windowStatesCache, 2)
  }

  const savedState = () => (readWindowStates().chat ?? {}) as Record<keyof WindowPlacement, unknown>

  function rememberedWindowOptions(defaults: typeof CHAT_DEFAULTS, workArea: Size) {
    const { width, height } = savedState()
    const { minWidth, minHeight } = defaults
    return {
      ...defaults,
      width: clampedSize(width, defaults.width, minWidth, workArea.width),
      height: clampedSize(height, defaults.height, minHeight, workArea.height),
    }
  }

  function restoreWindowMaximized(window: AppWindow) {
    if (savedState().maximized === true) window.maximize()
  }

  function attachWindowStatePersistence(window: AppWindow) {
    window.onPlacementChanged(({ width, height, maximized }) => {
      try {
        writeWindowState({ width, height, maximized })
      } catch (error) {
        console.error('failed to save desktop window state', error)
      }
    })
  }

  return {
    readWindowStates,
    writeWindowState,
    rememberedWindowOptions,
    restoreWindowMaximized,
    attachWindowStatePersistence,
  }
}

/**
 * A saved width of 5000 on a work area 1920 wide gives 1920, and a height of 100 rises to the
 * minimum of 600. The upper limit is never below min, so a small screen can't push the size under
 * it.
 */
function clampedSize(saved: unknown, fallback: number, min: number, available: number) {
  const size = typeof saved === 'number' && Number.isFinite(saved) ? Math.round(saved) : fallback
  return Math.min(Math.max(size, min), Math.max(min, available))
}
