/**
 * Packages the built page with a dummy of Electron's program, and checks the files of the result. It doesn't run them.
 */
import assert from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import { join, normalize, posix } from 'node:path'
import { extractFile, listPackage } from '@electron/asar'
import { FuseV1Options, getCurrentFuseWire } from '@electron/fuses'
import { loadConfigFromFile } from 'vite'
import { findStandInKit, packageApplication, STAGE } from './packaging.mjs'
import { fail, root, run } from './prepare.mjs'

const WORK = 'dist/package-check'
const MAX_ARCHIVE_BYTES = 40_000_000
const SERVER = 'https://server.package-check.test'
const FEED = 'https://updates.package-check.test/tavro'
/** The packager finds the fuses in a program by this text; their version, number and states follow it. */
const FUSE_MARKER = 'dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX'
const FUSES = {
  RunAsNode: false,
  EnableCookieEncryption: true,
  EnableNodeOptionsEnvironmentVariable: false,
  EnableNodeCliInspectArguments: false,
  EnableEmbeddedAsarIntegrityValidation: true,
  OnlyLoadAppFromAsar: true,
  GrantFileProtocolExtraPrivileges: false,
}
const IMPORT = /(?:^import\s+|^(?:import|export)\s[^;]*?\sfrom\s+|\b(?:import|require)\()["']([^"']+)["']/gm

const fuseState = (isOn) => (isOn ? '1' : '0')

/** Each fuse starts in the wrong state, so that one which the packager leaves alone is found. */
function writeDummy(folder) {
  const wire = Array.from({ length: 8 }, () => fuseState(false))
  for (const [name, isOn] of Object.entries(FUSES)) wire[FuseV1Options[name]] = fuseState(!isOn)
  mkdirSync(join(folder, 'resources'), { recursive: true })
  writeFileSync(join(folder, 'version'), '0.0.0')
  writeFileSync(
    join(folder, 'electron'),
    `dummy ${FUSE_MARKER}${String.fromCharCode(1, wire.length)}${wire.join('')}`,
  )
}

async function checkRefusal() {
  const env = { TAVRO_BUILD_BASE_URL: '', TAVRO_UPDATE_FEED_URL: FEED }
  const { code, output } = await run('node', ['scripts/package.mjs'], { print: false, env })
  assert.equal(code, 1, 'packaging without a server address is not refused')
  assert.match(output, /^.*TAVRO_BUILD_BASE_URL.*\n$/)
}

function copyBuiltPage(folder) {
  cpSync(join(root, 'dist/page'), folder, { recursive: true })
  return { code: 0 }
}

/** Checks that packaging refuses a page with the stand-in payment kit, and builds its own page without it. */
async function checkStandInKit() {
  if (!process.env.TAVRO_DESKTOP_BASE_URL) {
    const { output } = await packageApplication({
      stagePage: copyBuiltPage,
      builderArguments: ['--help'],
      print: false,
    })
    assert.match(output, /stand-in payment kit/, 'a page with the stand-in payment kit is not refused')
  }
  process.env.TAVRO_PACKAGE_STAGE = STAGE
  const { config } = await loadConfigFromFile(
    { command: 'build', mode: 'production' },
    join(root, 'vite.config.ts'),
  )
  delete process.env.TAVRO_PACKAGE_STAGE
  assert.doesNotMatch(
    Object.values(config.resolve.alias).join(),
    /payment-kit/,
    "a package's page gets the kit",
  )
}

function checkArchive(archive) {
  const files = new Set(listPackage(archive).map((path) => path.replaceAll('\\', '/').slice(1)))
  const read = (path) => extractFile(archive, normalize(path)).toString()
  const need = (path, by) => assert(files.has(path), `${path} is missing, which ${by} needs`)

  const { main } = JSON.parse(read('package.json'))
  for (const path of [main, 'dist/shell/preload.cjs', 'dist/page/index.html']) need(path, 'the start')

  const scripts = [...files].filter((path) => /^dist\/shell\/.*\.c?js$/.test(path))
  const packages = new Set()
  for (const script of scripts) {
    for (const [, name] of read(script).matchAll(IMPORT)) {
      if (name.startsWith('.')) need(posix.join(posix.dirname(script), name), script)
      else if (!isBuiltin(name) && name !== 'electron') packages.add(/^(?:@[^/]+\/)?[^/]+/.exec(name)[0])
    }
  }
  assert(packages.has('electron-updater'), 'the imports of the shell were not found')
  for (const name of packages) need(`node_modules/${name}/package.json`, 'the shell')

  for (const manifest of [...files].filter((path) =>
    /node_modules\/(?:@[^/]+\/)?[^/]+\/package\.json$/.test(path),
  )) {
    for (const name of Object.keys(JSON.parse(read(manifest)).dependencies ?? {})) {
      const nested = posix.join(posix.dirname(manifest), 'node_modules', name, 'package.json')
      if (!files.has(nested)) need(`node_modules/${name}/package.json`, manifest)
    }
  }

  const belongs = /^(?:package\.json|dist|dist\/(?:page|shell)(?:\/.*)?|node_modules(?:\/.*)?)$/
  const strays = [...files].filter(
    (path) => !belongs.test(path) || /^dist\/.*\.(?:test|fixtures)\b/.test(path),
  )
  assert.deepEqual(strays, [], 'files that are no part of the application were packaged')

  const shell = scripts.map(read).join()
  for (const address of [SERVER, FEED]) assert(shell.includes(address), `the shell doesn't know ${address}`)

  const { size } = statSync(archive)
  assert(size < MAX_ARCHIVE_BYTES, `the archive has grown to ${size} bytes`)
  console.log(`${(size / 1e6).toFixed(1)} MB; the shell imports ${[...packages].join(', ')}`)
}

async function checkProgram(folder) {
  for (const icon of ['icon.png', 'tray-icon.png']) {
    assert(existsSync(join(folder, 'resources', icon)), `${icon} is missing`)
  }
  assert(
    readFileSync(join(folder, 'resources/app-update.yml'), 'utf8').includes(FEED),
    'the feed is not named',
  )
  const wire = await getCurrentFuseWire(join(folder, 'tavro'))
  for (const [name, isOn] of Object.entries(FUSES)) {
    assert.equal(
      String.fromCharCode(wire[FuseV1Options[name]]),
      fuseState(isOn),
      `the fuse ${name} is not set`,
    )
  }
}

const work = join(root, WORK)
rmSync(work, { recursive: true, force: true })
writeDummy(join(work, 'dummy'))
await checkRefusal()
await checkStandInKit()
const { code, output } = await packageApplication({
  stagePage(folder) {
    copyBuiltPage(folder)
    // Removing the kit saves a second build, which would double the time of this check.
    for (const file of findStandInKit(folder)) rmSync(file)
    return { code: 0 }
  },
  builderArguments: [
    '--linux',
    '--x64',
    '--dir',
    `-c.electronDist=${WORK}/dummy`,
    `-c.directories.output=${WORK}/out`,
  ],
  print: false,
  env: { TAVRO_BUILD_BASE_URL: SERVER, TAVRO_UPDATE_FEED_URL: FEED },
})
if (code !== 0) fail(output)
checkArchive(join(work, 'out/linux-unpacked/resources/app.asar'))
await checkProgram(join(work, 'out/linux-unpacked'))
rmSync(work, { recursive: true })
