import { expect, it, vi } from 'vitest'
import { DesktopBrowserPreviews, previewBounds, previewOrigins } from './browser-preview'
import type { AppWindow, ChildViews, Navigation } from './platform'
import { fakeWindow } from './platform/platform.fixtures'
import { createSignal } from './platform/signal'

const SESSION = '0123456789abcdef0123456789abcdef'
const SERVER = 'https://team.example:8443/tavro'
const LAUNCH = `${SERVER}/api/v1/browser-sessions/${SESSION}/launch`
const ORIGIN = `https://${SESSION}.browser.team.example:8443`
const PLACE = { x: 100, y: 50, width: 400, height: 300 }

/** A window of 800 by 600 and the views over it. */
function desktop(zoom = 1) {
  const leave = createSignal()
  const owner: AppWindow = { ...fakeWindow().window, onLeaveDocument: (listener) => void leave.on(listener) }
  const open = new Set<ReturnType<typeof createView>>()
  const focusPage = vi.fn()

  function createView() {
    const navigation = createSignal<[Navigation]>()
    return {
      isVisible: false,
      hasFocus: false,
      bounds: {},
      load: nextLoad,
      capture: async () => 'data:image/png;base64,AA==',
      onNavigation: navigation.on,
      /** Answers whether the view may go to `url`. */
      navigate(url: string, isMainFrame = true) {
        let isAllowed = true
        navigation.emit({ url, isMainFrame, preventDefault: () => void (isAllowed = false) })
        return isAllowed
      },
    }
  }
  let nextLoad = async () => {}
  const childViews: ChildViews = {
    create() {
      const view = createView()
      open.add(view)
      return {
        contents: {
          isWindow: false,
          onNavigation: (listener) => void view.onNavigation(listener),
          onWindowOpen() {},
        },
        load: () => view.load(),
        setBounds: (bounds) => void (view.bounds = bounds),
        setVisible: (isVisible) => void (view.isVisible = isVisible),
        hasFocus: () => view.hasFocus,
        capture: () => view.capture(),
        close: () => void open.delete(view),
      }
    },
    focusPage,
    area: () => ({ width: 800, height: 600, zoom }),
  }
  const previews = new DesktopBrowserPreviews(childViews)
  return {
    owner,
    previews,
    focusPage,
    leaveDocument: leave.emit,
    loadWith: (load: () => Promise<void>) => void (nextLoad = load),
    views: () => [...open],
    show: async (id: string) => {
      await previews.open(owner, SERVER, id, LAUNCH)
      previews.layout(owner, id, PLACE)
      return [...open].at(-1)!
    },
  }
}

it('finds the session and its own origin in a launch address', () => {
  expect(previewOrigins(SERVER, LAUNCH)).toEqual({ launch: LAUNCH, preview: ORIGIN })
  expect(
    previewOrigins('http://localhost:4780', LAUNCH.replace(SERVER, 'http://localhost:4780')),
  ).toMatchObject({
    preview: `http://${SESSION}.browser.localhost:4780`,
  })
})

it.each([
  `${LAUNCH}?x=1`,
  `${LAUNCH}#`,
  `${LAUNCH}/more`,
  LAUNCH.replace('//', '//elena:secret@'),
  LAUNCH.replace('8443', '8444'),
  LAUNCH.replace('/tavro', ''),
  LAUNCH.replace(SESSION, SESSION.slice(1)),
  LAUNCH.replace(SESSION, `${SESSION}0`),
  LAUNCH.replace(SESSION, SESSION.toUpperCase()),
  'no address',
])('refuses %s', (url) => {
  expect(() => previewOrigins(SERVER, url)).toThrow('browser preview URL outside configured deployment')
})

it.each([
  [{ x: 10.4, y: 0, width: 100, height: 50 }, 1.5, { x: 16, y: 0, width: 150, height: 75 }],
  [{ x: -10, y: 500, width: 5000, height: 5000 }, 1, { x: 0, y: 500, width: 800, height: 100 }],
  [{ x: 10, y: 10, width: 0, height: 50 }, 1, null],
  [{ x: 900, y: 10, width: 50, height: 50 }, 1, null],
  [null, 1, null],
])('places %j at zoom %s at %j', (bounds, zoom, expected) => {
  expect(previewBounds(bounds, { width: 800, height: 600 }, zoom)).toEqual(expected)
})

it.each([undefined, 'left', { ...PLACE, x: NaN }, { ...PLACE, height: -1 }, { x: 1 }])(
  'refuses the place %j',
  (bounds) => {
    expect(() => previewBounds(bounds, { width: 800, height: 600 }, 1)).toThrow(
      'invalid browser preview bounds',
    )
  },
)

it('keeps a view hidden until it has a place, and within its session', async () => {
  const { owner, previews, views } = desktop()
  await previews.open(owner, SERVER, 'one', LAUNCH)
  const [view] = views()
  expect(view!.isVisible).toBe(false)
  previews.layout(owner, 'one', PLACE)
  expect(view).toMatchObject({ isVisible: true, bounds: PLACE })
  previews.layout(fakeWindow().window, 'one', null)
  expect(view!.isVisible).toBe(true)
  previews.layout(owner, 'one', null)
  expect(view!.isVisible).toBe(false)

  expect([LAUNCH, `${ORIGIN}/any?page#here`].map((url) => view!.navigate(url))).toEqual([true, true])
  const elsewhere = [
    `${SERVER}/api/v1/users/me`,
    'https://example.com/',
    ORIGIN.replace('//', '//a:b@'),
    'file:///etc',
  ]
  expect(elsewhere.map((url) => view!.navigate(url))).toEqual([false, false, false, false])
  expect(view!.navigate('https://example.com/', false)).toBe(true)
})

it('shows 16 views at most, and replaces one that is opened again', async () => {
  const { previews, owner, show, views } = desktop()
  for (let number = 1; number <= 16; number++) await show(String(number))
  await expect(show('17')).rejects.toThrow('too many browser previews')
  await show('16')
  expect(views()).toHaveLength(16)
  await expect(previews.open(owner, SERVER, 'x'.repeat(129), LAUNCH)).rejects.toThrow(
    'invalid browser preview ID',
  )
})

it('closes a view that does not load, unless another has taken its place', async () => {
  const { previews, owner, loadWith, views } = desktop()
  loadWith(() => Promise.reject(new Error('refused')))
  await expect(previews.open(owner, SERVER, 'one', LAUNCH)).rejects.toThrow('refused')
  expect(views()).toHaveLength(0)

  let fail: (error: Error) => void = () => {}
  loadWith(() => new Promise((_, reject) => (fail = reject)))
  const first = previews.open(owner, SERVER, 'one', LAUNCH)
  loadWith(async () => {})
  await previews.open(owner, SERVER, 'one', LAUNCH)
  fail(new Error('aborted'))
  await first
  expect(views()).toHaveLength(1)
})

it('puts still images in the place of the views while the page needs the room', async () => {
  const { previews, owner, show, focusPage } = desktop()
  const view = await show('shown')
  await show('hidden')
  previews.layout(owner, 'hidden', null)
  view.hasFocus = true

  const suspension = previews.suspend(owner, true)
  expect(suspension).toEqual({ revision: 1, ids: ['shown'] })
  expect(previews.suspend(owner, true)).toEqual(suspension)
  expect(view.isVisible).toBe(false)
  expect(focusPage).toHaveBeenCalledExactlyOnceWith(owner)
  previews.layout(owner, 'shown', PLACE)
  expect(view.isVisible).toBe(false)
  expect(await previews.snapshot(owner, 1, 'shown')).toMatch(/^data:image/)
  expect(await previews.snapshot(owner, 1, 'hidden')).toBe('')

  expect(previews.suspend(owner, false)).toEqual({ revision: 2, ids: [] })
  expect(view.isVisible).toBe(true)
  expect(previews.suspend(owner, true).revision).toBe(3)
  expect(await previews.snapshot(owner, 1, 'shown')).toBe('')
})

it('hands out no image that comes too late', async () => {
  const { previews, owner, show } = desktop()
  const view = await show('one')
  const images: ((image: string) => void)[] = []
  view.capture = () => new Promise((resolve) => images.push(resolve))
  const ask = () => previews.snapshot(owner, previews.suspend(owner, true).revision, 'one')

  const resumed = ask()
  previews.suspend(owner, false)
  images[0]!('image')
  expect(await resumed).toBe('')

  const closed = ask()
  previews.close('one')
  images[1]!('image')
  expect(await closed).toBe('')
})

it('closes the views with the page or the window that they lie over', async () => {
  const { owner, show, views, leaveDocument } = desktop()
  await show('one')
  leaveDocument()
  expect(views()).toEqual([])
  await show('two')
  owner.close()
  expect(views()).toEqual([])
})
