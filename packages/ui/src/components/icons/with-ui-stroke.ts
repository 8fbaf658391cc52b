import type { LucideIcon } from '@lucide/vue'
import { h } from 'vue'

/** Draws an icon with a line of this width, unless the caller gives one of its own. */
export function withStroke(icon: LucideIcon, width: number): LucideIcon {
  return (props, { slots }) => h(icon, { 'stroke-width': width, ...props }, slots)
}

/** The line width of the interface's icons, finer than the library's own. */
export const UI_STROKE_WIDTH = 1.75
export const withUiStroke = (icon: LucideIcon) => withStroke(icon, UI_STROKE_WIDTH)
