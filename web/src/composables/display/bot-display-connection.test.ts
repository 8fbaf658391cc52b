import { client, type DisplayInfo } from '@tavro/sdk'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, ref, watch } from 'vue'
import { i18nReady } from '@/i18n'
import { setupApiClient } from '@/lib/api-client'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { pass } from '@/utils/time.fixtures'
import { useBotDisplayConnection } from './useBotDisplayConnection'

const READY = { enabled: true, available: true, running: true }
const MISSING = { enabled: true, available: false }

class FakePeer extends EventTarget {
  channel = Object.assign(new EventTarget(), { readyState: 'connecting', send: vi.fn(), close() {} })
  connectionState = 'new'
  iceGatheringState = gathering
  localDescription = { type: 'offer', sdp: 'offer' }
  createDataChannel = () => this.channel
  addTransceiver() {}
  async createOffer() {}
  async setLocalDescription() {}
  async setRemoteDescription() {}
  close = () => (this.connectionState = 'closed')

  constructor() {
    super()
    peers.push(this)
  }

  connect() {
    this.channel.readyState = 'open'
    this.connectionState = 'connected'
    this.dispatchEvent(Object.assign(new Event('track'), { streams: [{}] }))
    this.dispatchEvent(new Event('connectionstatechange'))
  }
}

let peers: FakePeer[]
let gathering: string
let calls: string[]
let offers: { session_id?: string }[]
let server: { info: DisplayInfo; prepare: object[]; answer: () => object | Promise<object> }

const count = (call: string) => calls.filter((each) => each === call).length

async function answer(input: RequestInfo | URL) {
  const request = input as Request
  const name = new URL(request.url).pathname.split('/').at(-1)!
  calls.push(`${request.method} ${name}`)
  if (name === 'prepare')
    return new Response(server.prepare.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''))
  if (name !== 'offer') return Response.json(server.info)
  offers.push(await request.json())
  return Response.json(await server.answer())
}

function view() {
  const visible = ref(true)
  return { visible, link: effectScope().run(() => useBotDisplayConnection('mira', visible))! }
}

beforeAll(() => i18nReady)
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.stubGlobal('RTCPeerConnection', FakePeer)
  setupApiClient({ fetch: answer })
  client.setConfig({ baseUrl: 'http://server.test' })
  peers = []
  calls = []
  offers = []
  gathering = 'complete'
  server = {
    info: READY,
    prepare: [{ type: 'progress' }],
    answer: () => ({ sdp: 'answer', session_id: `s${offers.length}` }),
  }
})
afterEach(() => {
  notifyAuthSessionCleared('logout')
  vi.useRealTimers()
})

it('shares one link between panes, and gives it up a minute after the last has stopped looking', async () => {
  const [first, second] = [view(), view()]
  await pass()
  peers[0]!.connect()
  first.visible.value = false
  second.visible.value = false
  await pass(59_000)
  first.link.sendInput({ type: 'key', keysym: 1, down: true })
  expect(peers[0]!.channel.send).not.toHaveBeenCalled()
  first.visible.value = true
  await pass(120_000)
  expect(calls).toEqual(['GET display', 'POST offer'])

  first.visible.value = false
  await pass(60_001)
  expect(calls.slice(2)).toEqual(['DELETE s1'])
  expect([first.link.status.value, peers[0]!.connectionState, vi.getTimerCount()]).toEqual([
    'idle',
    'closed',
    0,
  ])
})

it.each<[DisplayInfo, number, string]>([
  [{ ...READY, enabled: false }, 0, 'Workspace desktop is not enabled'],
  [{ ...MISSING, unavailable_reason: 'container not reachable' }, 0, 'Workspace is not reachable'],
  [
    { ...MISSING, unavailable_reason: 'gstreamer unavailable', encoder_available: false },
    0,
    'GStreamer encoder is unavailable',
  ],
  [{ ...MISSING, unavailable_reason: 'gstreamer unavailable' }, 1, 'GStreamer encoder is unavailable'],
  [{ ...MISSING, unavailable_reason: 'out of pixels' }, 1, 'out of pixels'],
  [{ ...READY, browser_available: false }, 1, 'Workspace browser is unavailable'],
])('explains %o, and does not try again', async (info, preparations, reason) => {
  server.info = info
  const { link } = view()
  await pass(100_000)
  expect([link.status.value, link.unavailableReason.value, link.prepareProgress.value]).toEqual([
    'unavailable',
    reason,
    undefined,
  ])
  expect([count('POST prepare'), count('GET display'), offers.length]).toEqual([
    preparations,
    1 + 13 * preparations,
    0,
  ])
})

it('follows a preparation, and connects once the desktop is ready', async () => {
  server.info = MISSING
  server.prepare = [
    { type: 'progress', step: 'installing', percent: 40 },
    { type: 'progress' },
    { type: 'complete', step: 'complete', percent: 100 },
  ]
  const { link } = view()
  const seen: unknown[] = []
  watch(
    link.prepareProgress,
    (progress) => seen.push(progress && `${progress.percent} ${progress.step}: ${progress.message}`),
    { flush: 'sync' },
  )
  await pass(600)
  server.info = READY
  await pass(600)
  expect(seen).toEqual([
    '5 checking: Checking desktop runtime',
    '40 installing: Installing desktop and VNC apps',
    '40 installing: Preparing desktop',
    '100 complete: Desktop is ready',
    undefined,
  ])
  expect(link.sessionId.value).toBe('s1')
})

it.each([
  [{ type: 'progress', percent: '10' }, 'Failed to prepare desktop'],
  [{ type: 'error', message: 'apt' }, 'Failed to prepare desktop'],
  [
    { type: 'error', message: 'apt', code: 'workspace.display_prepare_failed' },
    'Display preparation failed.',
  ],
])('ends a preparation at %o', async (event, reason) => {
  server.info = MISSING
  server.prepare = [event]
  const { link } = view()
  await pass(100)
  expect([link.unavailableReason.value, link.prepareProgress.value]).toEqual([reason, undefined])
})

it('sends its offer after three seconds of gathering', async () => {
  gathering = 'gathering'
  view()
  await pass(2999)
  expect(offers).toHaveLength(0)
  await pass(1)
  expect(offers).toHaveLength(1)
})

it('comes back after a drop with growing delays, and ignores the peer that it replaced', async () => {
  const { link } = view()
  await pass()
  peers[0]!.connect()
  const working = server.answer
  server.answer = () => ({})
  peers[0]!.channel.dispatchEvent(new Event('close'))
  expect(link.status.value).toBe('disconnected')
  for (const [index, seconds] of [1, 2, 4, 8, 16, 30, 30].entries()) {
    await pass(seconds * 1000 - 1)
    expect(offers).toHaveLength(index + 1)
    await pass(1)
    expect(offers[index + 1]?.session_id).toBe('s1')
  }
  server.answer = working
  await pass(30_000)
  peers.at(-1)!.connect()
  peers[0]!.channel.dispatchEvent(new Event('close'))
  expect(link.status.value).toBe('connected')

  peers.at(-1)!.channel.dispatchEvent(new Event('error'))
  await pass(1000)
  expect(offers).toHaveLength(10)
})

it('deletes a session whose answer comes after the link was given up', async () => {
  let arrive = (_answer: object) => {}
  server.answer = () => new Promise((resolve) => (arrive = resolve))
  const { link, visible } = view()
  await pass()
  visible.value = false
  await pass(60_001)
  arrive({ sdp: 'answer', session_id: 'late' })
  await pass()
  expect([calls.at(-1), link.status.value]).toEqual(['DELETE late', 'idle'])
})

it('closes without a request on sign-out, and the next pane gets a new link', async () => {
  const { link } = view()
  await pass()
  notifyAuthSessionCleared('logout')
  await pass()
  expect([peers[0]!.connectionState, calls.length]).toEqual(['closed', 2])
  expect(view().link).not.toBe(link)
})
