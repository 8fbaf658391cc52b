/** Shared by `npm run package` and its check. The packaged files are built apart from those of a running window. */
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { buildShell, root, run } from './prepare.mjs'

/** electron-builder.yml takes the application from here. */
export const STAGE = join(root, 'dist/package')

const ADDRESSES = {
  TAVRO_BUILD_BASE_URL: 'the server that the application is to work with',
  TAVRO_UPDATE_FEED_URL: 'the place where its updates will lie',
}

/**
 * Why these settings can't be packaged, or nothing if they can. An installed application offers no way to change them.
 */
export function refusalOf(env) {
  for (const [name, meaning] of Object.entries(ADDRESSES)) {
    const address = env[name] ?? ''
    if (!/^https?:\/\/\S+$/.test(address) || !URL.canParse(address)) {
      return `Tavro is not packaged without the address of ${meaning}: set ${name} to https://…`
    }
  }
  return undefined
}

/** The scripts of a built page that hold the stand-in payment kit, known by the address that only it calls. */
export const findStandInKit = (page) =>
  readdirSync(page, { recursive: true })
    .map((name) => join(page, name))
    .filter((file) => file.endsWith('.js') && readFileSync(file, 'utf8').includes('stand-in-provider'))

/** `stagePage` puts the built page into the folder that it is given. */
export async function packageApplication({ stagePage, builderArguments, print, env = {} }) {
  rmSync(STAGE, { recursive: true, force: true })
  const page = await stagePage(join(STAGE, 'page'))
  if (page.code !== 0) return page
  const [kit] = findStandInKit(join(STAGE, 'page'))
  if (kit) {
    const output = `The stand-in payment kit must not be packaged, but it is in ${kit}`
    if (print !== false) console.error(output)
    return { code: 1, output }
  }
  const shell = await buildShell({ print, env: { ...env, TAVRO_PACKAGE_STAGE: STAGE } })
  if (shell.code !== 0) return shell
  return run('electron-builder', ['--publish', 'never', ...builderArguments], { print, env })
}
