import { readonly, ref, toValue, watch, type MaybeRefOrGetter } from 'vue'

export type SubmenuAlignment = 'first-item' | 'parent-start'

const FIRST_ROW =
  '[role^="menuitem"], [role="option"][aria-posinset="1"], [role="option"]:not([aria-posinset])'

/**
 * Finds the offset that lines a submenu up with the row that opened it: its first row beside that row, or its
 * top beside the top of the parent menu. Measures again whenever either changes its size or its rows.
 */
export function useSubmenuAlignment(
  content: MaybeRefOrGetter<HTMLElement | null | undefined>,
  alignment: () => SubmenuAlignment = () => 'first-item',
) {
  const alignOffset = ref(0)
  const ready = ref(false)

  watch(
    [() => toValue(content), alignment],
    ([panel, mode], _before, onCleanup) => {
      ready.value = false
      if (!panel) return
      const trigger = document.getElementById(panel.getAttribute('aria-labelledby') ?? '')
      if (!trigger) {
        ready.value = true
        return
      }

      const measure = () => {
        alignOffset.value =
          mode === 'parent-start'
            ? offsetToParent(trigger)
            : (offsetToFirstRow(panel, trigger) ?? alignOffset.value)
        ready.value = true
      }
      measure()

      const sizes = new ResizeObserver(measure)
      sizes.observe(panel)
      sizes.observe(trigger)
      const rows = new MutationObserver(measure)
      rows.observe(panel, { childList: true, subtree: true })
      onCleanup(() => {
        sizes.disconnect()
        rows.disconnect()
      })
    },
    { immediate: true, flush: 'post' },
  )

  return { alignOffset: readonly(alignOffset), ready: readonly(ready) }
}

function offsetToParent(trigger: HTMLElement) {
  const menu = trigger.closest('[role="menu"]')
  return menu ? menu.getBoundingClientRect().top - trigger.getBoundingClientRect().top : 0
}

function offsetToFirstRow(panel: HTMLElement, trigger: HTMLElement): number | undefined {
  const row = panel.querySelector<HTMLElement>(FIRST_ROW)
  if (!row || !panel.offsetWidth) return undefined
  // During the panel's opening zoom, it is smaller on the screen than in the layout.
  const box = panel.getBoundingClientRect()
  const scale = box.width / panel.offsetWidth
  if (!(scale > 0)) return undefined

  let scrolled = 0
  for (let part = row.parentElement; part; part = part === panel ? null : part.parentElement) {
    scrolled += part.scrollTop
  }
  const distance = (row.getBoundingClientRect().top - box.top) / scale + scrolled
  return trigger.offsetHeight / 2 - distance - row.offsetHeight / 2
}
