import { h, type FunctionalComponent } from 'vue'
import { cn, type ClassValue } from './cn'

/**
 * A component that is one styled element around its content: its own classes first, the caller's last. `marks` are
 * further attributes that other styles select on.
 */
export function styledPart(
  slot: string,
  tag: string,
  classes: ClassValue,
  marks: Readonly<Record<string, string>> = {},
) {
  const Part: FunctionalComponent<{ class?: ClassValue }> = (props, { slots }) =>
    h(tag, { 'data-slot': slot, ...marks, class: cn(classes, props.class) }, slots.default?.())
  Part.props = ['class']
  Part.displayName = slot
  return Part
}
