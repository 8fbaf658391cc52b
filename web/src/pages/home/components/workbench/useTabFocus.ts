import { focusFirstStop, focusOnceDrawn } from '@tavro/ui'
import { promiseTimeout, useEventListener, useMutationObserver } from '@vueuse/core'
import { nextTick, type Ref, shallowRef, watch } from 'vue'
import { activeKeyboardDialog } from '@/lib/keyboard-gate'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

/** A closed or pinned tab stays in its former strip while it fades. */
const FADING_TAB = '.wb-tab-leave-active'

/**
 * When the keyboard changes or closes the tab that it was in, the focus follows to the tab that is active afterwards:
 * into the composer of a chat, else to where the tab had the focus last, into the address field of a new browser, or
 * onto the tab itself. A field of the tab that was left has no claim to it.
 */
export function useTabFocus(root: Readonly<Ref<HTMLElement | null>>) {
  const workbench = useWorkspaceTabsStore()

  /** The last press was outside a menu, so it has put the focus where the user wants it. */
  let isPointing = false
  useEventListener(
    document,
    'pointerdown',
    ({ target }) => (isPointing = !(target instanceof Element && target.closest('[role="menu"]'))),
    { capture: true },
  )
  let isPressing = false
  useEventListener(
    window,
    'keydown',
    ({ key }) => {
      isPointing = false
      isPressing = key === 'Enter' || key === ' '
    },
    { capture: true },
  )

  const isLost = () =>
    document.activeElement === document.body || !!document.activeElement?.closest(FADING_TAB)

  /** What belongs to the tab that has the focus; nothing for a button or a border beside the tabs. */
  const focusedPlace = () =>
    document.activeElement?.closest<HTMLElement>('[data-workbench-tab-id], [data-workbench-panel-id]')

  function isAtActiveTab(): boolean {
    const { workbenchTabId, workbenchPanelId } = focusedPlace()?.dataset ?? {}
    return !isLost() && !!workbench.activeId && (workbenchTabId ?? workbenchPanelId) === workbench.activeId
  }

  const lastFocused = new WeakMap<Element, HTMLElement>()
  useEventListener(root, 'focusin', ({ target }) => {
    if (!(target instanceof HTMLElement)) return
    const panel = target.closest('[data-workbench-panel-id]')
    if (panel && panel !== target) lastFocused.set(panel, target)
  })

  function followActiveTab() {
    const tab = workbench.activeId ? workbench.workbench.tabs[workbench.activeId] : undefined
    if (!tab || isAtActiveTab() || activeKeyboardDialog()) return
    // The tab gets the focus for a chat too, since a read-only chat has no composer.
    root.value
      ?.querySelector<HTMLElement>(
        `[data-workbench-tab-id="${CSS.escape(tab.id)}"]:not(${FADING_TAB}) [role="tab"]`,
      )
      ?.focus({ preventScroll: true })
    if (tab.target.kind === 'chat') return workbench.requestChatInputFocus()
    const findPanel = () =>
      root.value?.querySelector<HTMLElement>(`[data-workbench-panel-id="${CSS.escape(tab.id)}"]`) ?? null
    const panel = findPanel()
    const last = panel && lastFocused.get(panel)
    if (last) last.focus({ preventScroll: true })
    else if (tab.target.kind === 'browser') {
      // On the panel, a key does nothing and doesn't end `focusOnceDrawn`, which waits for the address field.
      panel?.focus({ preventScroll: true })
      focusOnceDrawn(() => focusFirstStop(findPanel()))
    }
  }

  async function followFromWorkbench() {
    if (isPointing || !root.value?.contains(document.activeElement)) return
    await nextTick()
    // "Back" can be pressed again and again.
    const hasPressedButton = isPressing && !isLost() && !focusedPlace()
    if (!hasPressedButton) followActiveTab()
  }

  /** The tabs have changed since a header's menu was opened. */
  let hasChanged = false
  watch([() => workbench.activeId, () => Object.keys(workbench.workbench.tabs).length], () => {
    hasChanged = true
    void followFromWorkbench()
  })
  // The next tab may be the same one, while the focus is on a border between two panes.
  workbench.$onAction(({ name, after }) => name === 'focusAdjacentTab' && after(followFromWorkbench))

  // A header's menu gives the focus back to its opener, which closing, pinning or splitting has removed by then.
  const headerMenu = shallowRef<Element | null>(null)
  useEventListener(document, 'focusout', ({ target, relatedTarget }) => {
    const isFromHeader = target instanceof Element && target.closest('[data-workbench-header-group-id]')
    if (!isFromHeader || !(relatedTarget instanceof Element)) return
    headerMenu.value = relatedTarget.closest('[role="menu"]')
    hasChanged = false
  })
  useMutationObserver(
    () => (headerMenu.value ? document.body : null),
    async () => {
      if (headerMenu.value?.isConnected !== false) return
      headerMenu.value = null
      await promiseTimeout(0) // The menu itself tries first.
      if (!isPointing && (hasChanged || isLost())) followActiveTab()
    },
    { childList: true },
  )
}
