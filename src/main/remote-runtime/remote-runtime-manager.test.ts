import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import type { DesktopRuntimeState } from '../../shared/bridge'
import { fakeSecureStorage } from '../platform/secure-storage.fixtures'
import { normalizeDesktopRuntimeConfig } from './remote-runtime-config'
import { DesktopRemoteRuntimeManager, type RemoteRuntimeOptions } from './remote-runtime-manager'
import type { RuntimeSessionCallbacks, RuntimeSessionConfig } from './runtime-session'
import { temporaryFolder } from '../temporary-folder.fixtures'

const KEY = 'tavro_rt_0123456789abcdef'
const ID = '0f8fad5b-d9cb-469f-a165-70867728950e'
const CONFIG = { runtimeId: ` ${ID.toUpperCase()} `, name: ' Studio ', key: ` ${KEY} `, teamId: 'team-1' }
const tick = () => new Promise((resolve) => setImmediate(resolve))

interface FakeSession extends RuntimeSessionCallbacks {
  config: RuntimeSessionConfig
  isRunning: boolean
  end: () => void
  fail: (error: unknown) => void
}

function computer(overrides: Partial<RemoteRuntimeOptions> = {}) {
  const desktop = { server: 'https://team.example/api', isSlowToStop: false }
  const encryption = fakeSecureStorage()
  const sessions: FakeSession[] = []
  const states: DesktopRuntimeState[] = []
  const options: RemoteRuntimeOptions = {
    configPath: join(temporaryFolder(), 'remote-runtime.json'),
    currentServerUrl: () => desktop.server,
    workspaceBase: '/home/elena',
    deviceName: 'elenas-laptop',
    encryption,
    warn: vi.fn(),
    createSession(config, callbacks) {
      const session: FakeSession = { ...callbacks, config, isRunning: false, end() {}, fail() {} }
      sessions.push(session)
      return {
        start: () =>
          new Promise<void>((resolve, reject) => {
            expect(sessions.filter(({ isRunning }) => isRunning)).toEqual([])
            session.isRunning = true
            const finish = (settle: () => void) => {
              session.isRunning = false
              settle()
            }
            session.end = () => finish(resolve)
            session.fail = (error) => finish(() => reject(error))
          }),
        async stop() {
          if (desktop.isSlowToStop) await tick()
          session.end()
        },
      }
    },
    ...overrides,
  }
  const start = () => {
    const manager = new DesktopRemoteRuntimeManager(options)
    manager.onStateChanged((state) => void states.push(state))
    return manager
  }
  return {
    desktop,
    encryption,
    sessions,
    states,
    options,
    start,
    manager: start(),
    file: () => readFileSync(options.configPath, 'utf8'),
    saved: () => JSON.parse(readFileSync(options.configPath, 'utf8')) as Record<string, unknown>,
    save: (changes: Record<string, unknown>, base: Record<string, unknown>) =>
      writeFileSync(options.configPath, JSON.stringify({ ...base, ...changes })),
  }
}

it('connects, keeps the key encrypted, and comes back after a restart', async () => {
  const { manager, start, sessions, saved, file, options, states } = computer()
  expect(await manager.restore()).toEqual({ enabled: false, status: 'disabled', deviceName: 'elenas-laptop' })
  expect(await manager.configure(CONFIG)).toMatchObject({
    enabled: true,
    status: 'connecting',
    runtimeId: ID,
    runtimeName: 'Studio',
  })
  expect(Object.keys(saved())).toEqual([
    'version',
    'runtimeId',
    'runtimeName',
    'serverUrl',
    'teamId',
    'encryptedKey',
  ])
  expect(file()).not.toContain(KEY)
  expect(statSync(options.configPath).mode & 0o777).toBe(0o600)
  await tick()
  expect(sessions[0]).toMatchObject({
    isRunning: true,
    config: {
      key: KEY,
      serverUrl: 'https://team.example/api',
      teamId: 'team-1',
      workspaceBase: '/home/elena',
    },
  })
  sessions[0]!.onStatus('connected')
  expect(states.map(({ status }) => status)).toEqual(['connecting', 'connected'])

  expect(await manager.stop()).toMatchObject({ enabled: true, status: 'stopped', runtimeName: 'Studio' })
  expect(sessions[0]!.isRunning).toBe(false)
  expect(await start().restore()).toMatchObject({ status: 'connecting', runtimeName: 'Studio' })
  expect(sessions[1]!.config).toEqual(sessions[0]!.config)
})

it('pauses and goes on, across restarts', async () => {
  const { manager, start, sessions, saved, encryption } = computer()
  await expect(manager.setPaused(true)).rejects.toThrow('this computer is not set up')
  await manager.configure(CONFIG)
  expect(await manager.setPaused(true)).toMatchObject({ enabled: true, status: 'stopped' })
  expect(saved().paused).toBe(true)
  encryption.isUnlocked = false
  expect(await start().restore()).toMatchObject({ status: 'stopped' })
  encryption.isUnlocked = true
  expect(await manager.setPaused(false)).toMatchObject({ status: 'connecting' })
  expect(saved()).not.toHaveProperty('paused')
  await tick()
  expect(sessions.map(({ isRunning }) => isRunning)).toEqual([false, true])
})

it('forgets the computer', async () => {
  const { manager, options } = computer()
  await manager.configure(CONFIG)
  expect(await manager.configure(null)).toEqual({
    enabled: false,
    status: 'disabled',
    deviceName: 'elenas-laptop',
  })
  expect(existsSync(options.configPath)).toBe(false)
  expect(await manager.configure(null)).toMatchObject({ status: 'disabled' })
})

it.each([
  [{ runtimeId: '0f8fad5b-d9cb-069f-a165-70867728950e' }, 'runtimeId must be a UUID'],
  [{ runtimeId: '0f8fad5b-d9cb-469f-c165-70867728950e' }, 'runtimeId must be a UUID'],
  [{ name: ' ' }, 'computer name is required'],
  [{ key: 'short' }, 'the runtime key is not valid'],
  [{ teamId: 'team 1' }, 'the runtime team ID is not valid'],
])('refuses %j and lets the connection of before run on', async (change, message) => {
  const { manager, sessions, file } = computer()
  await manager.configure(CONFIG)
  await tick()
  const before = file()
  await expect(manager.configure({ ...CONFIG, ...change })).rejects.toThrow(message)
  expect([file(), sessions[0]!.isRunning]).toEqual([before, true])
})

it('never stores a key without encryption', async () => {
  const { manager, encryption, options } = computer()
  encryption.isUnlocked = false
  await expect(manager.configure(CONFIG)).rejects.toThrow('secure credential storage is unavailable')
  expect(existsSync(options.configPath)).toBe(false)
})

it.each<[string, Record<string, unknown>, string, boolean]>([
  ['of another version', { version: 2 }, 'could not be read', false],
  ['without a key', { encryptedKey: undefined }, 'could not be read', false],
  ['with a damaged key', { encryptedKey: 'ZWxlbmE' }, 'could not be read', false],
  ['with an address of files', { serverUrl: 'file:///etc' }, 'could not be read', false],
  [
    'of another server',
    { serverUrl: 'https://other.example/api' },
    'is connected to a different server',
    true,
  ],
  ['of another user', { encryptedKey: 'dG9tYXM6' }, 'could not be unlocked', true],
])('shows a saved connection %s as an error, and keeps it', async (_case, change, error, hasId) => {
  const { manager, start, save, saved, file, sessions } = computer()
  await manager.configure(CONFIG)
  save(change, saved())
  const before = file()
  const state = await start().restore()
  expect(state).toMatchObject({ enabled: true, status: 'error' })
  expect(state.error).toContain(error)
  expect(state.runtimeId).toBe(hasId ? ID : undefined)
  expect([file(), sessions.length]).toEqual([before, 1])
})

it('takes the key out of everything that a connection reports', async () => {
  const { manager, sessions, options } = computer()
  await manager.configure(CONFIG)
  await tick()
  sessions[0]!.onStatus('error', new Error(`${KEY} refused, ${KEY}!`))
  expect(manager.runtimeState().error).toBe('[redacted] refused, [redacted]!')
  sessions[0]!.warn(`sent ${KEY}`)
  expect(options.warn).toHaveBeenCalledWith('sent [redacted]')
  sessions[0]!.fail(new Error(`no ${KEY}`))
  await tick()
  expect(manager.runtimeState()).toMatchObject({ status: 'error', error: 'no [redacted]' })
})

it('runs its operations in order, and listens to the latest connection only', async () => {
  const { manager, sessions, desktop, states } = computer()
  desktop.isSlowToStop = true
  const other = { ...CONFIG, name: 'Attic' }
  const outcomes = await Promise.allSettled([
    manager.configure(CONFIG),
    manager.configure({ ...CONFIG, key: '' }),
    manager.configure(other),
    manager.stop(),
    manager.restore(),
  ])
  expect(outcomes.map(({ status }) => status)).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
    'fulfilled',
    'fulfilled',
  ])
  await tick()
  expect(sessions.map(({ isRunning }) => isRunning)).toEqual([false, false, true])
  sessions[0]!.onStatus('connected')
  expect(manager.runtimeState()).toMatchObject({ status: 'connecting', runtimeName: 'Attic' })
  expect(states.map(({ status }) => status)).toEqual(['connecting', 'connecting', 'stopped', 'connecting'])
})

it.each([
  ['http://localhost:4780/api', true],
  ['http://[::1]/api', true],
  ['http://127.0.0.2/api', false],
  ['https://localhost/api', false],
])('lets %s go without encryption: %s', async (server, expected) => {
  const { manager, desktop, sessions } = computer()
  desktop.server = server
  await manager.configure(CONFIG)
  expect(sessions[0]!.config.insecureLocalhost).toBe(expected)
})

it('tells every listener, whatever another does', async () => {
  const { manager, states, options } = computer()
  manager.onStateChanged(() => {
    throw new Error('broken')
  })
  const last = vi.fn()
  manager.onStateChanged(last)
  await manager.configure(CONFIG)
  expect(last).toHaveBeenCalledWith(states[0])
  expect(options.warn).toHaveBeenCalledWith('desktop runtime state listener failed', expect.any(Error))
})

it('names the computer when its host has no name', () => {
  expect(computer({ deviceName: ' ' }).manager.runtimeState().deviceName).toBe('Tavro Desktop')
})

it.each([
  [[], 'runtime configuration must contain runtimeId, name, and key'],
  [undefined, 'runtime configuration must contain runtimeId, name, and key'],
  [{ runtimeId: ID, name: 'Studio', key: 7 }, 'runtime configuration must contain runtimeId, name, and key'],
  [{ ...CONFIG, teamId: null }, 'runtime configuration teamId must be a string'],
  [{ ...CONFIG, name: ' ' }, 'runtime configuration name is required'],
])('refuses %j from the page', (value, message) => {
  expect(() => normalizeDesktopRuntimeConfig(value)).toThrow(message)
})
