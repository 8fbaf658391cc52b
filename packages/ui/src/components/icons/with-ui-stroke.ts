import type { LucideIcon } from '@lucide/vue'
import { h } from 'vue'

/** Draws an icon with the interface's finer line, unless the caller gives a stroke width of its own. */
export function withUiStroke(icon: LucideIcon): LucideIcon {
  return (props, { slots }) => {
    const width = 'stroke-width' in props ? {} : { strokeWidth: 1.75 }
    return h(icon, { ...width, ...props }, slots)
  }
}
