import { usePreferredDark } from '@vueuse/core'
import { computed, type Ref, watch } from 'vue'

export type Theme = 'system' | 'light' | 'dark'

/** Follows the colour mode that is in effect, and sets the root class for the style sheet. */
export function useResolvedColorMode(theme: Readonly<Ref<Theme>>) {
  const systemIsDark = usePreferredDark()
  const resolvedColorMode = computed(() => {
    if (theme.value !== 'system') return theme.value
    return systemIsDark.value ? 'dark' : 'light'
  })
  watch(resolvedColorMode, (mode) => showColorMode(mode === 'dark'), { immediate: true, flush: 'sync' })
  return resolvedColorMode
}

function showColorMode(isDark: boolean) {
  const { classList } = document.documentElement
  if (classList.contains('dark') === isDark) return
  // Pause the transitions: controls with a colour transition would trail behind the rest of the page.
  const pause = document.createElement('style')
  pause.textContent = '*, ::before, ::after { transition: none !important }'
  document.head.append(pause)
  classList.toggle('dark', isDark)
  void getComputedStyle(document.documentElement).color
  pause.remove()
}
