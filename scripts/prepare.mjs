/**
 * Prepares a machine that has nothing but Node and npm: installs the packages of the lock file and a browser. Uses
 * Node's own modules only, since nothing else may be there yet.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

export function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** Runs a command to its end; resolves with its exit code and, unless it prints by itself, its output. */
export function run(command, args, { print = true, env = {} } = {}) {
  return new Promise((resolve) => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: print ? 'inherit' : ['ignore', 'pipe', 'pipe'],
      env: {
        ...process.env,
        ...env,
        PATH: `${join(root, 'node_modules/.bin')}${delimiter}${process.env.PATH}`,
      },
      shell: process.platform === 'win32',
    })
    const stop = () => child.kill()
    process.on('exit', stop)
    child.on('close', () => process.off('exit', stop))
    let output = ''
    child.stdout?.on('data', (text) => (output += text))
    child.stderr?.on('data', (text) => (output += text))
    child.on('error', (error) => resolve({ code: 1, output: String(error) }))
    child.on('close', (code) => resolve({ code: code ?? 1, output }))
  })
}

/** Installs what the lock file names, and brings the generated client up to date with its documents. */
export async function installPackages() {
  await installLockedPackages()
  const { code, output } = await run('tsx', ['packages/sdk/scripts/generate.ts'], { print: false })
  if (code === 0) return
  console.error(output)
  process.exit(code)
}

async function installLockedPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8')
  const mark = join(root, 'node_modules/.installed-lock')
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return
  console.log('Installing packages…')
  const { code } = await run('npm', ['ci'])
  if (code !== 0) process.exit(code)
  // `postinstall` has left the mark already, unless npm is set to run no such scripts.
  writeFileSync(mark, lock)
}

const findBrowser = () =>
  process.env.TAVRO_BROWSER || BROWSERS.find((name) => spawnSync(name, ['--version']).status === 0)

export async function installBrowser() {
  if (findBrowser() || process.platform !== 'linux') return
  const mayInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0
  if (mayInstall) {
    console.log('Installing Chromium…')
    await run('apt-get', ['update'], { print: false })
    await run('apt-get', ['install', '-y', '--no-install-recommends', 'chromium', 'fonts-noto-cjk'], {
      print: false,
      env: { DEBIAN_FRONTEND: 'noninteractive' },
    })
  }
  if (findBrowser()) return
  fail('Tavro needs Chromium, Chrome or Edge: install one, or name its program in TAVRO_BROWSER.')
}

export const buildPage = (options) => run('vite', ['build', '--logLevel', 'warn'], options)
export const buildShell = (options) =>
  run('vite', ['build', '--config', 'vite.shell.config.ts', '--logLevel', 'warn'], options)
