// @vitest-environment node
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { acquireInstanceLock } from './instance-lock'
import { temporaryFolder } from '../../temporary-folder.fixtures'

const newFolder = () => temporaryFolder()

it('hands a later launch to the first, until that one ends', async () => {
  const folder = newFolder()
  const onSecondLaunch = vi.fn()
  const first = await acquireInstanceLock(folder, [], onSecondLaunch)
  expect(await acquireInstanceLock(folder, ['app', 'a link with "ü"'], () => {})).toBeUndefined()
  expect(onSecondLaunch).toHaveBeenCalledExactlyOnceWith(['app', 'a link with "ü"'])
  first?.release()
  expect(await acquireInstanceLock(folder, [], () => {})).toBeDefined()
})

it.skipIf(process.platform === 'win32')('takes over from an instance that crashed', async () => {
  const folder = newFolder()
  const socket = join(folder, 'instance.sock')
  const crash = `require('net').createServer().listen(${JSON.stringify(socket)}, () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', crash])
  expect(existsSync(socket)).toBe(true)
  const locks = await Promise.all([1, 2, 3].map(() => acquireInstanceLock(folder, [], () => {})))
  expect(locks.filter(Boolean)).toHaveLength(1)
})
