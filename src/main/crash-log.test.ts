import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import { createCrashLog, isNetworkError } from './crash-log'
import { fakePlatform } from './platform/platform.fixtures'
import { temporaryFolder } from './temporary-folder.fixtures'

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))

function crashLog(locale = 'en-GB', answer: () => Promise<number> = async () => 0) {
  const showMessage = vi.fn(answer)
  const showItemInFolder = vi.fn()
  const logFolder = join(temporaryFolder(), 'logs')
  const { platform } = fakePlatform({ logFolder, locale, showMessage, showItemInFolder })
  const file = join(logFolder, 'main.log')
  return {
    log: createCrashLog(platform),
    file,
    showMessage,
    showItemInFolder,
    read: () => readFileSync(file, 'utf8'),
  }
}

const caused = (depth: number, innermost: unknown): unknown =>
  depth === 0 ? innermost : new Error('outer', { cause: caused(depth - 1, innermost) })

it('writes every failure down, and shows one dialog at a time', async () => {
  let close: (choice: number) => void = () => {}
  const { log, file, read, showMessage, showItemInFolder } = crashLog(
    'ja',
    () => new Promise((resolve) => (close = resolve)),
  )
  log.handleUncaughtException(new Error('first', { cause: new TypeError('beneath') }), 'uncaughtException')
  log.handleUncaughtException(new Error('second'), 'uncaughtException')
  log.handleUnhandledRejection({ code: 7 })
  expect(showMessage).toHaveBeenCalledOnce()
  expect(showMessage).toHaveBeenCalledWith(
    expect.objectContaining({
      message: 'Tavro で予期しないエラーが発生しました',
      detail: expect.stringContaining(`\n${file}`) as string,
      buttons: ['OK', 'ログを表示'],
    }),
  )
  expect(read()).toMatch(
    /^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] uncaughtException app=1\.2\.3\nError: first\n[^]*\nCaused by: TypeError: beneath\n[^]*\n\n\[/,
  )
  expect(read()).toContain('Error: second')
  expect(read()).toContain('unhandledRejection app=1.2.3\n{ code: 7 }\n\n')
  expect(statSync(file).mode & 0o777).toBe(0o600)

  close(1)
  await vi.waitFor(() => expect(showItemInFolder).toHaveBeenCalledWith(file))
  log.handleUncaughtException('third', 'uncaughtException')
  expect(showMessage).toHaveBeenCalledTimes(2)
})

it('shows no dialog for a lost network or a promise that failed', () => {
  const { log, read, showMessage } = crashLog()
  log.handleUncaughtException(caused(2, { code: 'ECONNRESET' }), 'uncaughtException')
  log.handleUnhandledRejection(new Error('no'))
  expect(showMessage).not.toHaveBeenCalled()
  expect(read()).toContain('uncaughtException network app=')
})

it.each([
  [new Error('net::ERR_INTERNET_DISCONNECTED'), true],
  [caused(4, { code: 'EPIPE' }), true],
  [caused(5, { code: 'EPIPE' }), false],
  [{ code: 'ENOENT' }, false],
  ['ECONNRESET', false],
])('tells network failures from others (%#)', (failure, expected) => {
  expect(isNetworkError(failure)).toBe(expected)
})

it.each([
  [1024 * 1024, false],
  [1024 * 1024 + 1, true],
])('begins a new log after %s bytes: %s', (size, rotates) => {
  const { log, file, read } = crashLog()
  log.handleUnhandledRejection('earlier')
  writeFileSync(file, 'x'.repeat(size))
  log.handleUnhandledRejection('now')
  expect(existsSync(file.replace('main.log', 'main.old.log'))).toBe(rotates)
  expect(read().startsWith('x')).toBe(!rotates)
})

it('never throws, even when nothing can be written or shown', async () => {
  const { log, file, showMessage } = crashLog('en', () => Promise.reject(new Error('no display')))
  writeFileSync(join(file, '../..', 'logs'), 'a file in the way')
  log.handleUncaughtException(new Error('lost'), 'uncaughtException')
  await vi.waitFor(() =>
    expect(console.error).toHaveBeenCalledWith('[main] failed to show error dialog', expect.anything()),
  )
  expect(showMessage).toHaveBeenCalledOnce()
})
