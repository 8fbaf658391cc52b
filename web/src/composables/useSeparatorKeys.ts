import { clamp } from '@vueuse/core'
import { computed } from 'vue'

export interface SeparatedArea {
  size: number
  min: number
  max: number
  /** How far one key moves the line. */
  step: number
  /** The line is horizontal, so that up and down move it. */
  isHorizontal?: boolean
}

/** Attributes for the line at the end of an area, by which the arrow keys make the area smaller and larger. */
export function useSeparatorKeys(area: () => SeparatedArea, resize: (size: number) => void) {
  function onKeydown(event: KeyboardEvent) {
    if (event.ctrlKey || event.altKey || event.metaKey) return
    const { size, min, max, step, isHorizontal } = area()
    const [less, more] = isHorizontal ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
    const asked = { [less]: size - step, [more]: size + step, Home: min, End: max }[event.key]
    if (asked === undefined) return
    event.preventDefault()
    resize(clamp(asked, min, max))
  }

  return computed(() => {
    const { size, min, max, isHorizontal } = area()
    return {
      role: 'separator',
      tabindex: 0,
      'aria-orientation': isHorizontal ? ('horizontal' as const) : ('vertical' as const),
      'aria-valuenow': Math.round(size),
      'aria-valuemin': Math.round(min),
      'aria-valuemax': Math.round(max),
      onKeydown,
    }
  })
}
