/*
 * Runs the preview provider in a mounted page against a fake shell whose answers each test can
 * delay or fail. `page` records the requests to pause or resume in `calls`. Tests then add
 * overlays, press a divider or set `blocked`, wait in real time for the mutation observer, frames
 * and promises, and check the requests, the still image and whether the overlay can be seen.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { inject, ref } from 'vue'
import type { DesktopBrowserPreviewBridge } from '@shared/bridge'
import { DesktopPreviewStateKey, provideDesktopBrowserPreviews } from './desktop-browser-previews'

const settle = (ms = 30) => new Promise((resolve) => setTimeout(resolve, ms))
let cleanUps: (() => void)[] = []

beforeEach(() => {
  // Without a layout, everything has the size of a menu.
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 200, 100))
})
afterEach(() => {
  cleanUps.forEach((cleanUp) => cleanUp())
  cleanUps = []
  document.body.innerHTML = ''
})

/** The page with one preview, and a shell that answers when the test lets it. */
async function page() {
  const blocked = ref(false)
  const calls: boolean[] = []
  const shell = {
    revision: 0,
    // Tests replace these two to delay or fail an answer. The bridge looks them up at each call,
    // so a swap after mounting still counts.
    suspend: async (_paused: boolean) => {},
    snapshot: async (): Promise<string> => 'data:still',
  }
  const bridge: DesktopBrowserPreviewBridge = {
    open: async () => {},
    layout: async () => {},
    close: async () => {},
    async suspend(paused) {
      calls.push(paused)
      const revision = ++shell.revision
      await shell.suspend(paused)
      return { revision, ids: paused ? ['tab'] : [] }
    },
    // An outdated revision gets an empty image, which the provider ignores.
    snapshot: async (revision) => (revision === shell.revision ? await shell.snapshot() : ''),
  }
  const Pane = {
    setup: () => ({ state: inject(DesktopPreviewStateKey) }),
    template: '<i>{{ [...state.snapshots.value.values()].join() }}</i>',
  }
  const root = mount({
    components: { Pane },
    setup: () => provideDesktopBrowserPreviews(bridge, () => blocked.value),
    template: '<Pane />',
  })
  cleanUps.push(() => root.unmount())
  // The first request, `false`, goes out only after a tick and an animation frame; after this wait
  // `calls` holds [false].
  await settle()
  return { blocked, calls, shell, root, image: () => root.text(), ready: () => root.vm.overlaysReady }
}

function openMenu() {
  const menu = document.createElement('div')
  menu.dataset.dismissableLayer = ''
  // An opacity of its own shows whether release restores the old inline style instead of just
  // clearing it.
  menu.style.opacity = '0.9'
  document.body.append(menu)
  return menu
}
const isSeen = ({ style }: HTMLElement) => style.opacity === '0.9' && style.pointerEvents !== 'none'

it('keeps a menu unseen until the still image is in place of the preview', async () => {
  const { shell, calls, image, ready } = await page()
  expect([calls, ready()]).toEqual([[false], true])
  let hide = () => {}
  shell.suspend = () => new Promise((resolve) => (hide = resolve))
  const menu = openMenu()
  await settle()
  expect([calls.at(-1), isSeen(menu), ready()]).toEqual([true, false, false])
  hide()
  await settle()
  expect([image(), isSeen(menu), ready()]).toEqual(['data:still', true, true])

  shell.suspend = async () => {}
  menu.remove()
  // Showing the previews again first waits for a frame, hence the longer pause.
  await settle(60)
  expect([calls.at(-1), image()]).toEqual([false, ''])
})

it('waits no longer than 250 ms for a still image', async () => {
  const { shell, image } = await page()
  let arrive: (image: string) => void = () => {}
  shell.snapshot = () => new Promise((resolve) => (arrive = resolve))
  const menu = openMenu()
  await settle(100)
  expect(isSeen(menu)).toBe(false)
  // 100 + 250 ms is past the limit, so the menu appears without an image. One that comes later is
  // still taken, as no newer wish has replaced this one.
  await settle(250)
  expect(isSeen(menu)).toBe(true)
  arrive('data:late')
  await settle()
  expect(image()).toBe('data:late')
})

it('shows the page all the same when the shell fails', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { shell } = await page()
  shell.suspend = () => Promise.reject(new Error('gone'))
  const menu = openMenu()
  await settle()
  expect(isSeen(menu)).toBe(true)
  expect(error).toHaveBeenCalledWith('failed to synchronize desktop preview layers', expect.any(Error))
})

it('ends on the last wish when they come faster than the shell', async () => {
  const { shell, blocked, calls, image, ready } = await page()
  const answers: (() => void)[] = []
  shell.suspend = () => new Promise((resolve) => answers.push(resolve))
  blocked.value = true
  blocked.value = false
  blocked.value = true
  await settle(60)
  // The middle `false` never reaches the shell: it is still waiting for its frame when the last
  // `true` overtakes it.
  expect(calls).toEqual([false, true, true])
  answers[0]!()
  await settle()
  // The first answer belongs to an overtaken wish, so it neither brings an image nor makes
  // overlays ready.
  expect([image(), ready()]).toEqual(['', false])
  answers[1]!()
  await settle()
  expect([image(), ready()]).toEqual(['data:still', true])
})

it('makes room while a divider is dragged', async () => {
  const { calls } = await page()
  const sash = document.createElement('div')
  sash.dataset.workbenchSash = ''
  const handle = sash.appendChild(document.createElement('span'))
  const field = document.createElement('input')
  document.body.append(sash, field)
  handle.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  // This blur doesn't bubble, so the window's listener must not take it for the window losing
  // focus and end the drag.
  field.dispatchEvent(new FocusEvent('blur'))
  await settle()
  expect(calls).toEqual([false, true])
  dispatchEvent(new PointerEvent('pointerup'))
  await settle(60)
  expect(calls).toEqual([false, true, false])
})

it('gives held layers back when the page goes', async () => {
  const { shell, root } = await page()
  shell.suspend = () => new Promise(() => {})
  const menu = openMenu()
  await settle()
  root.unmount()
  // Already unmounted, so `afterEach` must not do it again.
  cleanUps = []
  expect(isSeen(menu)).toBe(true)
})
