/** Shows a browser session in a view of the shell that lies over the pane, where the shell has such views. */
import { useEventListener, useMutationObserver, useResizeObserver } from '@vueuse/core'
import { computed, type CSSProperties, inject, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { DesktopPreviewStateKey } from '@/lib/desktop-browser-previews'
import { DesktopBrowserPreviewKey } from '@/lib/desktop-shell'
import { createGeneration } from '@/utils/generation'
import { previewContentBounds, sashHitRect } from './preview-bounds'

/**
 * The pattern is tied to the end of the address but not to its start: any origin may come before
 * the path, while a query, a trailing slash or an id with capitals makes the address not native.
 */
const NATIVE_LAUNCH_URL = /\/api\/v1\/browser-sessions\/[0-9a-f]{32}\/launch$/

/**
 * Counts across all callers in the module, so reopening the same `id` gives a new view id:
 * `preview:1:a`, then `preview:2:a`.
 */
let nextInstance = 1

const sashHitRects = () =>
  [...document.querySelectorAll('[data-workbench-sash]')].map((sash) =>
    sashHitRect(sash.getBoundingClientRect(), getComputedStyle(sash, '::before')),
  )

export function useDesktopBrowserPreview(
  id: string,
  host: Readonly<Ref<HTMLElement | null>>,
  url: Readonly<Ref<string>>,
  reload: Readonly<Ref<number>>,
  active: () => boolean,
  onError: (error: unknown) => void,
) {
  // Without a bridge, `native` stays false and none of the watchers below is set up.
  const bridge = inject(DesktopBrowserPreviewKey, undefined)
  const previews = inject(DesktopPreviewStateKey, undefined)
  const instance = ref('')
  const native = computed(() => bridge !== undefined && NATIVE_LAUNCH_URL.test(url.value))
  const snapshot = computed(() => previews?.snapshots.value.get(instance.value) ?? '')
  const snapshotStyle = shallowRef<CSSProperties>({})

  const generation = createGeneration()
  let isReady = false
  let previous = ''
  let frame: number | undefined

  // Returns null while the pane has no element, is inactive or the page is hidden. `layout` passes
  // that null on as the bounds, and `snapshotStyle` keeps its last value.
  function measure() {
    if (!host.value || !active() || document.visibilityState !== 'visible') return null
    const area = host.value.getBoundingClientRect()
    const viewport = { x: 0, y: 0, width: window.innerWidth, height: window.innerHeight }
    const bounds = previewContentBounds(area, viewport, sashHitRects())
    if (bounds) {
      const { x, y, width, height } = bounds
      // The bounds are in window coordinates, the style is relative to the host: with the host at
      // x 100 and the bounds at x 110, `left` is 10px.
      snapshotStyle.value = {
        left: `${x - area.x}px`,
        top: `${y - area.y}px`,
        width: `${width}px`,
        height: `${height}px`,
      }
    }
    return bounds
  }

  function layout() {
    frame = undefined
    if (!isReady) return
    const bounds = measure()
    // The pixel ratio is part of the key, so a change of zoom is sent even if the bounds stay
    // equal. After `closeView` the key is empty and matches no measurement, so a new view gets its
    // first layout even when that is null.
    const key = JSON.stringify([bounds, window.devicePixelRatio])
    if (key === previous) return
    previous = key
    const isCurrent = generation.begin()
    bridge?.layout(instance.value, bounds).catch((error: unknown) => isCurrent() && onError(error))
  }

  function scheduleLayout() {
    // Many events within one frame lead to one measurement. `layout` clears `frame` first, so that
    // the next event can ask for another.
    frame ??= requestAnimationFrame(layout)
  }

  // The state is cleared before the wait, so a layout that runs meanwhile stops at `isReady` and a
  // second call finds no view to close.
  async function closeView() {
    const viewId = instance.value
    instance.value = ''
    isReady = false
    previous = ''
    if (!viewId) return
    previews?.forget(viewId)
    await bridge?.close(viewId).catch(() => {}) // The shell has closed it already.
  }

  async function replaceView() {
    const isCurrent = generation.supersede()
    await closeView()
    if (!isCurrent() || !native.value) return
    // Set before the opening is awaited, so that a close during it knows which view to end.
    instance.value = `preview:${nextInstance++}:${id}`
    try {
      await bridge?.open(instance.value, url.value)
      // Another replacement may have started during the opening. Marking the view ready here would
      // then let layouts go to a view that is not open yet.
      if (!isCurrent()) return
      isReady = true
      scheduleLayout()
    } catch (error) {
      if (isCurrent()) onError(error)
    }
  }

  if (bridge) {
    watch([url, reload], replaceView, { immediate: true })
    watch([host, active], scheduleLayout, { flush: 'post' })
    useResizeObserver(host, scheduleLayout)
    // A pane that only moves keeps its size, so the position of its panel is watched too.
    const panel = computed(() => host.value?.closest<HTMLElement>('[data-workbench-panel-id]'))
    useMutationObserver(panel, scheduleLayout, { attributeFilter: ['style'] })
    useEventListener(window, ['resize', 'scroll'], scheduleLayout, { capture: true, passive: true })
    useEventListener(document, 'visibilitychange', scheduleLayout)
    // The generation moves on before the view is closed, so an opening or layout that fails
    // afterwards is not reported to a pane that is gone.
    onScopeDispose(() => {
      generation.advance()
      if (frame !== undefined) cancelAnimationFrame(frame)
      void closeView()
    })
  }

  return { native, snapshot, snapshotStyle }
}
