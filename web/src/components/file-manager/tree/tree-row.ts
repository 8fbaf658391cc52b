/** What the file tree and the directory picker share: the look of a row, and how a folder opens. */
import { computed, ref } from 'vue'

const rowGeometry =
  'mx-1 mb-px flex min-h-[1.6875rem] min-w-0 items-center pr-2 text-label font-[350] select-none'

export const treeRowClass = `${rowGeometry} cursor-pointer rounded-md outline-hidden subpixel-antialiased focus-visible:ring-2 focus-visible:ring-ring/40 focus-visible:ring-inset`
export const treeRowSelectedClass = 'bg-sidebar-accent text-sidebar-accent-foreground'
export const treeRowIdleClass = 'text-muted-foreground hover:bg-sidebar-hover hover:text-foreground'
export const treeIndentClass = 'w-2 shrink-0'
export const treeGlyphSlotClass = 'flex size-6 shrink-0 items-center justify-center'
export const treeAsideClass = `${rowGeometry} text-muted-foreground`

/** A shorter wait shows no spinner: it would only flicker. */
const SLOW_LOAD_MS = 200

export type TreeDisclosure = ReturnType<typeof useTreeDisclosure>

/** `load` returns whether it got the children; until it has, each opening tries again. */
export function useTreeDisclosure(load: () => Promise<boolean>) {
  const expanded = ref(false)
  const loaded = ref(false)
  const isSlow = ref(false)

  async function reload() {
    const timer = setTimeout(() => (isSlow.value = true), SLOW_LOAD_MS)
    try {
      if (await load()) loaded.value = true
    } finally {
      clearTimeout(timer)
      isSlow.value = false
    }
  }

  async function expand() {
    expanded.value = true
    if (!loaded.value) await reload()
  }

  function toggle() {
    if (expanded.value) expanded.value = false
    else void expand()
  }

  // Far from the server, an open folder's arrow would turn into a spinner with every refresh.
  const spinnerVisible = computed(() => expanded.value && isSlow.value && !loaded.value)
  return { expanded, loaded, spinnerVisible, expand, toggle, reload }
}
