/**
 * The shell draws browser previews over the page. An overlay of the page that has to lie on top of them stays invisible
 * until the shell has hidden the previews, and their still images stand in their place.
 */
import {
  computed,
  type InjectionKey,
  nextTick,
  onMounted,
  onUnmounted,
  provide,
  type Ref,
  ref,
  shallowRef,
  watch,
} from 'vue'
import type { DesktopBrowserPreviewBridge } from '@shared/bridge'
import { promiseTimeout } from '@vueuse/core'
import { createGeneration } from '@/utils/generation'
import { DesktopBrowserPreviewKey } from './desktop-shell'

export interface DesktopPreviewState {
  /** Preview id to its still image, a data address. */
  readonly snapshots: Readonly<Ref<ReadonlyMap<string, string>>>
  forget: (id: string) => void
}

export const DesktopPreviewStateKey: InjectionKey<DesktopPreviewState> = Symbol('desktop-preview-state')

/** Menus, dialogs, toasts and the page's own full-window layers. */
const OVERLAYS = [
  '[data-desktop-preview-overlay]',
  '.tavro-toast',
  '[data-dismissable-layer]',
  '[data-reka-popper-content-wrapper]',
  '[data-slot="dialog-overlay"]',
  '[data-slot="alert-dialog-overlay"]',
  '[data-slot="sheet-overlay"]',
  'dialog[open]',
].join()
const WATCHED_ATTRIBUTES = [
  'style',
  'class',
  'hidden',
  'open',
  'data-state',
  'data-slot',
  'data-desktop-preview-overlay',
  'data-dismissable-layer',
  'data-reka-popper-content-wrapper',
]
const SNAPSHOT_TIMEOUT_MS = 250

/** Called once, by the page's root. `blocked` holds while the page needs the previews' room for reasons of its own. */
export function provideDesktopBrowserPreviews(bridge: DesktopBrowserPreviewBridge, blocked: () => boolean) {
  const snapshots = shallowRef<ReadonlyMap<string, string>>(new Map())
  provide(DesktopBrowserPreviewKey, bridge)
  provide(DesktopPreviewStateKey, {
    snapshots,
    forget(id) {
      snapshots.value = new Map([...snapshots.value].filter(([known]) => known !== id))
    },
  })

  const overlaysReady = ref(false)
  const hasOverlay = ref(false)
  const isSashPressed = ref(false)
  const paused = computed(() => blocked() || hasOverlay.value || isSashPressed.value)
  const holding = holdOverlays()
  const wishes = createGeneration()

  async function showStillImages(shellRevision: number, ids: readonly string[], isCurrent: () => boolean) {
    const arrivals = ids.map(async (id) => {
      const image = await bridge.snapshot(shellRevision, id)
      if (image && isCurrent()) snapshots.value = new Map(snapshots.value).set(id, image)
    })
    const timeout = promiseTimeout(SNAPSHOT_TIMEOUT_MS)
    await Promise.race([Promise.all(arrivals), timeout]).catch((error: unknown) =>
      console.error('failed to capture desktop browser previews', error),
    )
  }

  /** Has the shell hide its previews, or show them again. A newer call overtakes this one at its next wait. */
  async function synchronize(wish: boolean) {
    const isCurrent = wishes.supersede()
    overlaysReady.value = false
    try {
      if (!wish) {
        // Wait until the overlay is gone from the screen.
        await nextTick()
        await new Promise(requestAnimationFrame)
        if (!isCurrent()) return
      }
      const { revision: shellRevision, ids } = await bridge.suspend(wish)
      if (!isCurrent()) return
      snapshots.value = new Map()
      if (wish && ids.length) await showStillImages(shellRevision, ids, isCurrent)
      if (!isCurrent()) return
      await nextTick()
    } catch (error) {
      console.error('failed to synchronize desktop preview layers', error)
    }
    if (!isCurrent()) return
    overlaysReady.value = true
    holding.release()
  }

  function examineOverlays() {
    const visible = holding.visible()
    if (!overlaysReady.value || !paused.value) visible.forEach(holding.hold)
    hasOverlay.value = visible.length > 0
  }

  const observer = new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) {
      if (type === 'attributes') holding.add(target)
      else addedNodes.forEach(holding.addAll)
    }
    if (holding.isWatching()) examineOverlays()
  })

  const listening = new AbortController()
  const press = ({ target }: PointerEvent) => {
    isSashPressed.value = target instanceof Element && target.closest('[data-workbench-sash]') !== null
  }
  const letGo = () => void (isSashPressed.value = false)

  watch(paused, synchronize, { immediate: true, flush: 'sync' })

  onMounted(() => {
    const { signal } = listening
    addEventListener('pointerdown', press, { capture: true, signal })
    addEventListener('pointerup', letGo, { capture: true, signal })
    addEventListener('pointercancel', letGo, { capture: true, signal })
    // Not captured: only the window's own blur counts, not that of an element.
    addEventListener('blur', letGo, { signal })
    holding.addAll(document.documentElement)
    examineOverlays()
    observer.observe(document.documentElement, {
      subtree: true,
      childList: true,
      attributeFilter: WATCHED_ATTRIBUTES,
    })
  })
  onUnmounted(() => {
    wishes.advance()
    observer.disconnect()
    listening.abort()
    holding.release()
    snapshots.value = new Map()
  })

  return { overlaysReady }
}

/** Tracks the page's overlays, and makes them wait without being seen or clicked. */
function holdOverlays() {
  /** The overlays in the document, shown or not. Kept here, so that a large document isn't searched each time. */
  const overlays = new Set<HTMLElement>()
  const held = new Map<HTMLElement, { opacity: string; pointerEvents: string }>()

  function isVisible(overlay: HTMLElement) {
    const { width, height } = overlay.getBoundingClientRect()
    if (width <= 0 || height <= 0) return false
    return held.has(overlay) || getComputedStyle(overlay).visibility !== 'hidden'
  }

  function restore(overlay: HTMLElement) {
    Object.assign(overlay.style, held.get(overlay))
    held.delete(overlay)
  }

  function add(node: Node) {
    if (node instanceof HTMLElement && node.matches(OVERLAYS)) overlays.add(node)
  }

  return {
    add,
    addAll(node: Node) {
      add(node)
      if (node instanceof Element) node.querySelectorAll(OVERLAYS).forEach(add)
    },
    isWatching: () => overlays.size > 0,
    visible() {
      for (const overlay of overlays) {
        if (overlay.isConnected && overlay.matches(OVERLAYS)) continue
        overlays.delete(overlay)
        restore(overlay)
      }
      return [...overlays].filter(isVisible)
    },
    hold(overlay: HTMLElement) {
      if (held.has(overlay)) return
      const { opacity, pointerEvents } = overlay.style
      held.set(overlay, { opacity, pointerEvents })
      Object.assign(overlay.style, { opacity: '0', pointerEvents: 'none' })
    },
    release: () => [...held.keys()].forEach(restore),
  }
}
