import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakePlatform } from './platform/platform.fixtures'
import { createQuitSequence, INSTALLER_TIMEOUT_MS, QUIT_CLEANUP_TIMEOUT_MS, QUIT_TIMEOUT_MS } from './quit'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function sequence(stopRuntime: () => Promise<unknown>, installUpdate = async () => false) {
  const { platform, exits } = fakePlatform()
  return { platform, exits, quit: createQuitSequence({ platform, stopRuntime, installUpdate }) }
}

it('stops the runtime connection once, however often it is asked to quit', async () => {
  const stopRuntime = vi.fn(async () => {})
  const { platform, exits } = sequence(stopRuntime)
  platform.quit()
  platform.quit()
  await vi.advanceTimersByTimeAsync(0)
  expect(stopRuntime).toHaveBeenCalledOnce()
  expect(exits).toEqual([0])
})

it('quits without a runtime connection that does not end, or that fails', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const hanging = sequence(() => new Promise(() => {}))
  hanging.platform.quit()
  await vi.advanceTimersByTimeAsync(QUIT_CLEANUP_TIMEOUT_MS - 1)
  expect(hanging.exits).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(hanging.exits).toEqual([0])

  const failing = sequence(() => Promise.reject(new Error('no')))
  failing.platform.quit()
  await vi.advanceTimersByTimeAsync(0)
  expect(failing.exits).toEqual([0])
  expect(warn).toHaveBeenCalledTimes(2)
})

it('leaves the end to the installer, and cleans up again after an install that failed', async () => {
  const stopRuntime = vi.fn(async () => {})
  const installUpdate = vi.fn(async () => true)
  const { platform, exits, quit } = sequence(stopRuntime, installUpdate)
  platform.quit()
  await vi.advanceTimersByTimeAsync(0)
  expect(exits).toEqual([])

  quit.cancelQuit()
  expect(quit.isQuitting()).toBe(false)
  installUpdate.mockResolvedValue(false)
  platform.quit()
  await vi.advanceTimersByTimeAsync(0)
  expect(stopRuntime).toHaveBeenCalledTimes(2)
  expect(exits).toEqual([0])
})

it('ends in time when the windows or the installer hang', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { platform, exits } = fakePlatform({ quit: () => {} })
  let askToQuit: () => void = () => {}
  platform.onBeforeQuit = (listener) => (askToQuit = () => listener({ preventDefault() {} }))
  createQuitSequence({ platform, stopRuntime: async () => {}, installUpdate: async () => false })
  askToQuit()
  await vi.advanceTimersByTimeAsync(QUIT_TIMEOUT_MS - 1)
  expect(exits).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(exits).toEqual([0])

  const stuck = sequence(
    async () => {},
    () => new Promise(() => {}),
  )
  stuck.platform.quit()
  await vi.advanceTimersByTimeAsync(QUIT_TIMEOUT_MS)
  expect(stuck.exits).toEqual([0])

  const installing = sequence(
    async () => {},
    async () => true,
  )
  installing.platform.quit()
  await vi.advanceTimersByTimeAsync(INSTALLER_TIMEOUT_MS - 1)
  expect(installing.exits).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(installing.exits).toEqual([0])
})
