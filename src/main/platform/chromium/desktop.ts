import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

/** A program like `xdg-open` may run as long as what it opened. After this time it counts as successful. */
const OPENED_AFTER_MS = 5000

/** Starts a program of the system; fails when it can't be started, or soon ends with an error. */
function runSystemProgram(command: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore' })
    const timer = setTimeout(resolve, OPENED_AFTER_MS)
    child.unref()
    child.once('error', reject)
    child.once('exit', (code) => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else reject(new Error(`${command} ended with ${code}`))
    })
  })
}

/** Opens an address in the program that the system has for it. */
export function openExternal(url: string): Promise<void> {
  if (process.platform === 'darwin') return runSystemProgram('open', [url])
  // "start" won't do: its shell would read "&" in an address as the end of the command.
  if (process.platform === 'win32') return runSystemProgram('rundll32', ['url.dll,FileProtocolHandler', url])
  return runSystemProgram('xdg-open', [url])
}

export function showItemInFolder(path: string) {
  const shown =
    process.platform === 'darwin'
      ? runSystemProgram('open', ['-R', path])
      : process.platform === 'win32'
        ? runSystemProgram('explorer', [`/select,${path}`])
        : runSystemProgram('xdg-open', [dirname(path)])
  shown.catch((error: unknown) => console.error('failed to show', path, error))
}

/** Where applications of this system keep what belongs to a user. */
export function defaultUserDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/Tavro')
  if (process.platform === 'win32') return join(process.env.APPDATA ?? homedir(), 'Tavro')
  return join(process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'Tavro')
}

/** Linux and Windows: tells the desktop to start this program for addresses of the scheme. */
export function registerDeepLinks(scheme: string) {
  const register = process.platform === 'win32' ? addRegistryKeys : addDesktopEntry
  register(scheme).catch((error: unknown) => console.warn('failed to register deep links', error))
}

async function addRegistryKeys(scheme: string) {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const command = `"${process.execPath}" "${process.argv[1]}" "%1"`
  await runSystemProgram('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f'])
  await runSystemProgram('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', command, '/f'])
}

async function addDesktopEntry(scheme: string) {
  const name = 'tavro-links.desktop'
  const folder = join(process.env.XDG_DATA_HOME ?? join(homedir(), '.local/share'), 'applications')
  const command = [process.execPath, process.argv[1] ?? ''].map(quoteForDesktopEntry).join(' ')
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Tavro',
    'NoDisplay=true',
    `Exec=${command} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ]
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, name), entry.join('\n'))
  await runSystemProgram('xdg-mime', ['default', name, `x-scheme-handler/${scheme}`])
}

/**
 * Quotes an argument for the entry's command line, then for its file format. Some desktops understand only plain words,
 * so these stay as they are.
 */
function quoteForDesktopEntry(text: string) {
  if (/^[\w./-]+$/.test(text)) return text
  return `"${text
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`
}
