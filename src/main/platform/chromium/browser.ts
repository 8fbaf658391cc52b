/*
 * Finds an installed browser of the Chromium family and tells whether there is a display to show
 * it on. The first candidate path that exists wins, so the order of `candidates` is the order of
 * preference.
 */
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
]

/** The Chromium, Chrome or Edge of this computer, or the one that TAVRO_BROWSER names. */
export function findBrowser(): string {
  if (process.env.TAVRO_BROWSER) return process.env.TAVRO_BROWSER
  const browser = candidates().find((path) => existsSync(path))
  if (!browser) throw new Error('Tavro needs Chromium, Google Chrome or Microsoft Edge. Install one of them.')
  return browser
}

function candidates(): string[] {
  const { PATH = '', HOME = '', PROGRAMFILES, LOCALAPPDATA } = process.env
  if (process.platform === 'darwin') {
    const applications = ['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) =>
      join('/Applications', `${name}.app`, 'Contents/MacOS', name),
    )
    // `join` appends even an absolute path, so this gives the Applications folder inside the
    // user's home.
    return [...applications, ...applications.map((path) => join(HOME, path))]
  }
  if (process.platform === 'win32') {
    const roots = [PROGRAMFILES, process.env['PROGRAMFILES(X86)'], LOCALAPPDATA]
    const programs = [
      'Google/Chrome/Application/chrome.exe',
      'Chromium/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
    ]
    // The program counts before the folder: Chrome in the last root still beats Edge in the first.
    // Unset roots are skipped.
    return programs.flatMap((program) => roots.flatMap((root) => (root ? [join(root, program)] : [])))
  }
  // Here the folder counts first: Edge in an early PATH folder beats Chromium in a later one.
  return PATH.split(delimiter).flatMap((folder) => COMMANDS.map((command) => join(folder, command)))
}

/** macOS and Windows always have a display. */
export function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}
