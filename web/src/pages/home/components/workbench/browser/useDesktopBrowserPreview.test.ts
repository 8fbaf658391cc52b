/*
 * Checks the bounds of a native preview as plain geometry, and then the composable that opens,
 * lays out and closes such previews through a mocked bridge. The host element reports a fixed
 * area, and the refs from `setUp` play the part of the pane: changing one and waiting a frame
 * shows what the shell is told.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { ref, shallowRef } from 'vue'
import { DesktopBrowserPreviewKey } from '@/lib/desktop-shell'
import { previewContentBounds, sashHitRect } from './preview-bounds'
import { useDesktopBrowserPreview } from './useDesktopBrowserPreview'

const LAUNCH = `https://tavro.test/api/v1/browser-sessions/${'a'.repeat(32)}/launch`
const AREA = { x: 100, y: 50, width: 400, height: 300 }
const WINDOW = { x: 0, y: 0, width: 450, height: 800 }

// The area spans 100 to 500 and the window ends at 450, which leaves a width of 350. The sash at
// 99 reaches 3 px to both sides, so it covers 96 to 103 and leaves 347. A positive inset or `auto`
// adds no reach.
it.each([
  ['the window', [], { ...AREA, width: 350 }],
  [
    'a sash',
    [
      sashHitRect(
        { x: 99, y: 0, width: 1, height: 800 },
        { left: '-3px', right: '-3px', top: '2px', bottom: 'auto' },
      ),
    ],
    { ...AREA, x: 103, width: 347 },
  ],
  ['a sash that covers it', [WINDOW], null],
])('keeps a preview within bounds beside %s', (_name, sashes, bounds) => {
  expect(previewContentBounds(AREA, WINDOW, sashes)).toEqual(bounds)
})

function setUp(address: string) {
  const bridge = {
    open: vi.fn(async (_id: string) => {}),
    layout: vi.fn(async (_id: string, _bounds: unknown) => {}),
    close: vi.fn(async (_id: string) => {}),
  }
  const host = Object.assign(document.createElement('div'), { getBoundingClientRect: () => AREA })
  const [url, reload, active, onError] = [ref(address), ref(0), ref(true), vi.fn()]
  const setup = () => {
    useDesktopBrowserPreview('browser:1', shallowRef(host), url, reload, () => active.value, onError)
    return () => null
  }
  const wrapper = mount({ setup }, { global: { provide: { [DesktopBrowserPreviewKey as symbol]: bridge } } })
  return { bridge, url, reload, active, onError, wrapper }
}

/**
 * Layout is reported by animation frame, so pending promises are settled first and one frame is
 * awaited after them.
 */
async function nextFrame() {
  await flushPromises()
  await new Promise(requestAnimationFrame)
}

it('tells the shell of changes only, and closes every view that it opened', async () => {
  const { bridge, reload, active, wrapper } = setUp(LAUNCH)
  for (const isActive of [true, false, false, true]) {
    active.value = isActive
    window.dispatchEvent(new Event('resize'))
    await nextFrame()
  }
  // Four rounds give three calls, because the second inactive one changes nothing. Null hides the
  // view.
  expect(bridge.layout.mock.calls.map(([, bounds]) => bounds)).toEqual([AREA, null, AREA])
  reload.value += 1
  await nextFrame()
  wrapper.unmount()
  const opened = bridge.open.mock.calls.map(([id]) => id)
  // A reload opens a second view under a new id instead of reusing the first.
  expect(new Set(opened).size).toBe(2)
  expect(bridge.close.mock.calls.flat()).toEqual(opened)
})

it('leaves other addresses to the frame, and reports a view that does not open', async () => {
  // The added query is enough to make this no launch address, so the bridge is not used.
  const { bridge, url, onError } = setUp(`${LAUNCH}?x`)
  await nextFrame()
  expect(bridge.open).not.toHaveBeenCalled()
  bridge.open.mockRejectedValue('refused')
  url.value = LAUNCH
  await nextFrame()
  expect(onError.mock.calls).toEqual([['refused']])
})
