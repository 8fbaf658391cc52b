/*
 * Tests the lock on real sockets, each time in a new folder. Several launches can share this
 * process, because the lock depends on the socket address and not on the process. A child process
 * plays the states that the test itself can't enter: killed while listening, and stuck in an
 * endless loop.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { acquireInstanceLock, type InstanceLockOptions } from './instance-lock'
import { temporaryFolder } from '../../temporary-folder.fixtures'

const newFolder = () => temporaryFolder()
const acquire = (userDataFolder: string, options: Partial<InstanceLockOptions> = {}) =>
  acquireInstanceLock({ userDataFolder, argv: [], onSecondLaunch() {}, ...options })
/**
 * Source for `node -e`. `act` runs in the listening callback, so the socket file exists by then.
 */
const listenAnd = (socket: string, act: string) =>
  `require('net').createServer().listen(${JSON.stringify(socket)}, () => { ${act} })`

it('hands a later launch to the first, until that one ends', async () => {
  const folder = newFolder()
  const onSecondLaunch = vi.fn()
  const first = await acquire(folder, { onSecondLaunch })
  // The quotes and the umlaut must survive the trip as JSON in UTF-8.
  expect(await acquire(folder, { argv: ['app', 'a link with "ü"'] })).toBeUndefined()
  expect(onSecondLaunch).toHaveBeenCalledExactlyOnceWith(['app', 'a link with "ü"'])
  first?.release()
  expect(await acquire(folder)).toBeDefined()
})

it('makes a later launch wait for one that ends, and then start itself', async () => {
  const folder = newFolder()
  const onSecondLaunch = vi.fn()
  const first = await acquire(folder, { onSecondLaunch, isEnding: () => true })
  const second = acquire(folder)
  // Until then the second launch keeps reading "ending" and tries again every 100 ms.
  setTimeout(() => first?.release(), 300)
  expect(await second).toBeDefined()
  expect(onSecondLaunch).not.toHaveBeenCalled()
})

it.skipIf(process.platform === 'win32')('takes over from an instance that crashed', async () => {
  const folder = newFolder()
  const socket = join(folder, 'instance.sock')
  // SIGKILL gives Node no chance to remove the socket file, and `spawnSync` returns only after the
  // child's death.
  spawnSync(process.execPath, ['-e', listenAnd(socket, `process.kill(process.pid, 'SIGKILL')`)])
  expect(existsSync(socket)).toBe(true)
  // All three may find the dead socket at once. A slower one must not delete the file that a
  // faster one has just put there; it hands over instead and gets undefined.
  const locks = await Promise.all([1, 2, 3].map(() => acquire(folder)))
  expect(locks.filter(Boolean)).toHaveLength(1)
})

it.skipIf(process.platform === 'win32')('says that an instance hangs, and leaves it alone', async () => {
  const folder = newFolder()
  const socket = join(folder, 'instance.sock')
  // The loop blocks the child's event loop: the system still accepts connections, but no answer
  // comes.
  const hanging = spawn(process.execPath, ['-e', listenAnd(socket, 'for (;;);')])
  onTestFinished(() => void hanging.kill('SIGKILL'))
  await expect.poll(() => existsSync(socket)).toBe(true)
  await expect(acquire(folder, { patienceMs: 300 })).rejects.toThrow('does not answer')
  // Both stay null as long as the child runs.
  expect([hanging.exitCode, hanging.signalCode]).toEqual([null, null])
})
