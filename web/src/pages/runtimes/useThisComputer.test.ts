import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import type { DesktopRuntimeState } from '@shared/bridge'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import type { DesktopRuntimeBridge } from '@/lib/desktop-shell'
import { type ThisComputer, useThisComputer } from './useThisComputer'

const LIST = 'GET /users/me/runtimes'
const CREATE = 'POST /users/me/runtimes'
const REVOKE = 'DELETE /users/me/runtimes/r'
const off: DesktopRuntimeState = { enabled: false, status: 'disabled', deviceName: 'studio' }
const on = (status: string): DesktopRuntimeState => ({ ...off, enabled: true, status, runtimeId: 'r' })
const record = { id: 'r', key: 'secret' }

async function setUp(answers: Answers, shell: Partial<DesktopRuntimeBridge> = {}) {
  let announce = (_state: DesktopRuntimeState) => {}
  let computer!: ThisComputer
  const bridge: DesktopRuntimeBridge = {
    runtimeState: async () => off,
    configureRuntime: async (config) => (config ? on('connecting') : off),
    setRuntimePaused: async (paused) => on(paused ? 'stopped' : 'connecting'),
    onRuntimeStateChanged(listener) {
      announce = listener
      return () => {}
    },
    ...shell,
  }
  const host = defineComponent(() => {
    computer = useThisComputer(bridge)
    return () => null
  })
  const { calls } = await mountWithAnswers(host, {}, { [LIST]: [], ...answers })
  return { computer, announce, writes: () => calls.filter((call) => !call.startsWith('GET')) }
}

it.each([
  ['the answer has no key', { id: 'r' }, {}, ': The Server did not return usable connection details.'],
  [
    'the shell refuses it',
    record,
    { configureRuntime: () => Promise.reject(new Error('secure storage is unavailable')) },
    '',
  ],
])('takes the new key back and stays at the name when %s', async (_name, created, shell, reason) => {
  const told = vi.spyOn(toast, 'error')
  const { computer, writes } = await setUp({ [CREATE]: created, [REVOKE]: {} }, shell)
  await computer.toggleDesktopRuntime(true)
  expect(writes()).toEqual([])
  await computer.enableDesktopRuntime('Studio')
  expect(writes()).toEqual([CREATE, REVOKE])
  expect(told.mock.lastCall?.[0]).toBe(`Couldn’t make this computer available${reason}`)
  expect(computer).toMatchObject({ dialogOpen: true, step: 'name', saving: false, isAwaited: false })
})

it('gives up waiting when the shell reports an error', async () => {
  const { computer, announce } = await setUp({ [CREATE]: record })
  await computer.toggleDesktopRuntime(true)
  await computer.enableDesktopRuntime('Studio')
  expect(computer.isAwaited).toBe(true)
  announce(on('error'))
  await flushPromises()
  expect(computer).toMatchObject({ dialogOpen: false, isAwaited: false })
})

it('prefers an announced state to an older answer', async () => {
  const { computer, announce } = await setUp({}, { runtimeState: async () => on('stopped') })
  const resuming = computer.toggleDesktopRuntime(true)
  announce(on('connected'))
  await resuming
  expect(computer.state?.status).toBe('connected')
})

it('keeps a computer that is being removed out of the others, until the server has answered', async () => {
  let refuse = () => {}
  const slow = new Promise((resolve) => (refuse = () => resolve(500)))
  const { computer } = await setUp(
    { [LIST]: [record], [REVOKE]: slow },
    { runtimeState: async () => on('connected') },
  )
  const removing = computer.removeDesktopRuntime()
  await flushPromises()
  expect([computer.state, computer.isThisOne(record)]).toEqual([off, true])
  refuse()
  await removing
  expect(computer.isThisOne(record)).toBe(false)
})
