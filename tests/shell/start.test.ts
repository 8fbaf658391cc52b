/** `npm start` as a user runs it, but with the last build and without a display. */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { temporaryFolder } from './support'

const ROOT = join(import.meta.dirname, '../..')

/**
 * Port 0 lets the system choose a free port, and the server keeps it occupied until `release`. A
 * test that wants its start to succeed has to release the port first.
 */
async function takePort() {
  const holder = createServer().listen(0, '127.0.0.1')
  await once(holder, 'listening')
  return {
    port: String((holder.address() as AddressInfo).port),
    release: () => once(holder.close(), 'close'),
  }
}

/** Folders and a port for one start. */
async function setUp() {
  const folder = temporaryFolder()
  const { port, release } = await takePort()
  const env = { TAVRO_HEADLESS: '1', TAVRO_DEV_PORT: port, TAVRO_USER_DATA: folder, TMPDIR: folder }
  // Finish hooks run in reverse order, so this folder goes last, after the hooks registered in
  // `start` have ended the programs that write to it.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

  // Runs the real start script with this test's port and folders. `more` is spread last and wins
  // over everything else. `ended` resolves for any exit code, so callers check the code
  // themselves.
  function start(args: string[], more: Record<string, string> = {}) {
    const child = spawn(process.execPath, ['scripts/start.mjs', ...args], {
      cwd: ROOT,
      env: { ...process.env, ...env, TAVRO_DEV_DATA: join(folder, 'stand-in'), ...more },
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text))
    // `close` comes after both streams have ended, unlike `exit`, so `output` is complete. The
    // code is null when a signal ended the process.
    const ended = once(child, 'close').then(([code]) => ({ code, output }))
    onTestFinished(async () => {
      child.kill()
      await ended
    })
    return { child, ended }
  }

  /** The processes of this start: the server is known by its port, and the browser by its profile. */
  const leftOver = () =>
    processes().filter(({ command }) => command.includes(`--port ${port}`) || command.includes(folder))
  // Three programs start one after the other, which takes a busy machine longer than the usual wait.
  const windowOpens = () =>
    expect
      .poll(
        () =>
          leftOver()
            .map(({ command }) => command)
            .join(),
        { timeout: 90_000 },
      )
      .toContain('--app=')
  return { folder, port, release, start, leftOver, windowOpens }
}

/**
 * Lists all processes of the system. `-ww` keeps long command lines whole, since `leftOver` looks
 * for a port or folder that may stand far to the right, and the large buffer keeps a long list
 * from throwing.
 */
function processes() {
  const lines = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,ppid=,args='], {
    encoding: 'utf8',
    maxBuffer: 1e8,
  })
  // A line such as `  52   1 node a.js` becomes pid 52, parent 1 and command `node a.js`.
  return [...lines.matchAll(/^\s*(\d+)\s+(\d+) (.*)$/gm)].map(([, pid, parent, command = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    command,
  }))
}

describe.skipIf(process.platform === 'win32')('npm start', () => {
  it('tells a taken port in one sentence', async () => {
    const { port, release, start } = await setUp()
    const output = `Port ${port} is taken: name another one in TAVRO_DEV_PORT.\n`
    // The port is still held here. Comparing the whole output also shows that no build printed
    // anything before the sentence.
    expect(await start([]).ended).toEqual({ code: 1, output })
    await release()
  })

  it('leaves a running start and its build alone, and takes everything with it when it is killed', async () => {
    const { release, start, leftOver, windowOpens } = await setUp()
    await release()
    // The second start has no `--no-build`, so an unchanged modification time shows that it
    // stopped before building.
    const builtAt = () => statSync(join(ROOT, 'dist/shell/main.js')).mtimeMs
    const before = builtAt()
    const first = start(['--no-build'])
    await windowOpens()
    const output = 'Tavro is running already: its window comes to the front.\n'
    expect(await start([]).ended).toEqual({ code: 0, output })
    expect([first.child.exitCode, builtAt()]).toEqual([null, before])

    // SIGKILL can't be caught, so the script gets no chance to clean up, and its server and
    // browser have to go without its help.
    first.child.kill('SIGKILL')
    await first.ended
    await expect.poll(leftOver).toEqual([])
  })

  it('ends the window when the server dies', async () => {
    const { release, start, leftOver, windowOpens } = await setUp()
    await release()
    const { child, ended } = start(['--no-build'])
    await windowOpens()
    // The parent number singles out a process the script started directly, not one further down
    // the tree.
    process.kill(leftOver().find(({ parent }) => parent === child.pid)!.pid, 'SIGKILL')
    expect((await ended).code).toBe(1)
    await expect.poll(leftOver).toEqual([])
  })

  it("hands the checkout to Electron's program, and ends the server with it", async () => {
    const { folder, port, release, start, leftOver } = await setUp()
    await release()
    const [program, told] = [join(folder, 'electron'), join(folder, 'told')]
    // Stands in for Electron and writes down its arguments, the server's address and one variable.
    // `${NAME-unset}` gives `unset` only if the variable doesn't exist. As the test passes it as
    // `1`, the word shows that the script removed it.
    const script = `#!/bin/sh\necho "$* $TAVRO_DESKTOP_BASE_URL \${ELECTRON_RUN_AS_NODE-unset}" > "${told}"\n`
    writeFileSync(program, script, { mode: 0o700 })
    const { ended } = start(['--electron', '--no-build'], {
      TAVRO_ELECTRON: program,
      ELECTRON_RUN_AS_NODE: '1',
    })
    expect((await ended).code).toBe(0)
    expect(existsSync(told) && readFileSync(told, 'utf8')).toBe(`. http://localhost:${port} unset\n`)
    // Checked once, without polling: the server must be gone by the time the script has ended.
    expect(leftOver()).toEqual([])
  })
})
