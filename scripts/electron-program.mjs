import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { fail, root } from './prepare.mjs'

const FETCH_TIMEOUT_MS = 180_000

/**
 * The path of Electron's program, which is downloaded at first use. If that fails, this process ends with the reason.
 */
export async function requireElectronProgram() {
  if (process.env.TAVRO_ELECTRON) return process.env.TAVRO_ELECTRON
  const folder = join(root, 'node_modules/electron')
  console.log("Looking for Electron's program…")
  try {
    await promisify(execFile)(process.execPath, [join(folder, 'install.js')], { timeout: FETCH_TIMEOUT_MS })
    return join(folder, 'dist', readFileSync(join(folder, 'path.txt'), 'utf8'))
  } catch (error) {
    const reason = error.killed
      ? `no answer within ${FETCH_TIMEOUT_MS / 1000} s`
      : (/^.*Error.*$/m.exec(error.stderr ?? '')?.[0] ?? error.message)
    fail(`Electron's program could not be fetched (${reason.trim()}); plain "npm start" works without it.`)
  }
}
