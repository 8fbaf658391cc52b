/*
 * Checks what the icon component shows while a logo loads, after a download failed, and once it is
 * there, and which logos the cache gives up when it is full. The loader is set for the whole
 * module and not for a mounted icon, so a test sets it before drawing and `afterEach` takes it out
 * again. Tests that load a logo use addresses no other test has used, so no earlier result can
 * answer for them.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureProviderIconLoader, providerIconSource } from '@/lib/provider-icon-cache'
import ProviderIcon from './index.vue'

const DATA = 'data:image/png;base64,AAAA'
let count = 0
const freshAddress = () => `https://logos.test/${(count += 1)}.png`
const draw = (icon: string, monochrome = false) =>
  mount(ProviderIcon, { props: { icon, monochrome, size: '24' }, slots: { default: 'fallback' } })

beforeEach(() => {
  vi.stubGlobal(
    'Image',
    class {
      /**
       * Resolves at once, so no test waits for a real picture to be decoded.
       */
      async decode() {}
    },
  )
})
afterEach(() => {
  configureProviderIconLoader(undefined)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('draws a known key, and the fallback for any other', () => {
  expect(draw('openai').get('svg').attributes('width')).toBe('24')
  // A plain object inherits `constructor`, so a bare lookup by key would find something for it.
  // `OpenAI` shows that case counts.
  expect(['OpenAI', 'constructor', ''].map((icon) => draw(icon).text())).toEqual(Array(3).fill('fallback'))
})

it('holds a failed logo back for thirty seconds', async () => {
  const loader = vi.fn().mockRejectedValueOnce(new Error('refused')).mockResolvedValue(DATA)
  configureProviderIconLoader(loader)
  const address = freshAddress()
  const first = draw(address)
  expect(first.text()).toBe('')
  await flushPromises()
  // The second icon falls back without waiting, and the loader is not called again for it.
  expect([first.text(), draw(address).text()]).toEqual(['fallback', 'fallback'])
  expect(loader).toHaveBeenCalledTimes(1)

  // The argument is worked out while the spy still calls through: it is the real time plus thirty
  // seconds, and the clock then stands there.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 30_000)
  const later = draw(address)
  await flushPromises()
  expect(later.get('img').attributes('src')).toBe(DATA)
  expect(draw(address, true).find('span[role=img]').exists()).toBe(true)
})

// 524,289 bytes are one more than 512 KiB.
it.each([
  ['too large', new Blob([new Uint8Array(524_289)], { type: 'image/png' })],
  ['no image', new Blob(['<p>'], { type: 'text/html' })],
])('leaves a download that is %s to the image element', async (_name, body) => {
  vi.stubGlobal('fetch', async () => ({ ok: true, blob: async () => body }))
  const address = freshAddress()
  const icon = draw(address, true)
  await flushPromises()
  expect(icon.get('img').attributes('src')).toBe(address)
  await icon.get('img').trigger('error')
  expect(icon.text()).toBe('fallback')
})

it('drops the least recently used of 129 logos', () => {
  configureProviderIconLoader(async () => DATA)
  const [used, unused] = [freshAddress(), freshAddress()]
  const cells = [providerIconSource(used), providerIconSource(unused)]
  providerIconSource(used)
  // With the two before, this makes 129 addresses. Reading `used` again has left `unused` as the
  // one not read for longest.
  for (let added = 0; added < 127; added += 1) providerIconSource(freshAddress())
  // `toBe` compares identity: the same cell means the entry was kept, another one that it was made
  // anew.
  expect(providerIconSource(used)).toBe(cells[0])
  expect(providerIconSource(unused)).not.toBe(cells[1])
})
