import { h, type Component, type FunctionalComponent } from 'vue'
import { cn, type ClassValue } from './cn'

type Marks = Readonly<Record<string, string>>

/**
 * Makes a part of one element, or of one part of the toolkit, under the kit's mark: its own classes come first, the
 * caller's last. Other attributes of the caller go to that element. `marks` are further attributes that styles select
 * on.
 */
export function styledPart(
  slot: string,
  tag: string,
  classes: ClassValue,
  marks?: Marks,
): FunctionalComponent<{ class?: ClassValue }>
export function styledPart<Part extends Component>(slot: string, part: Part, classes?: ClassValue): Part
export function styledPart(slot: string, element: string | Component, classes?: ClassValue, marks?: Marks) {
  const Part: FunctionalComponent<{ class?: ClassValue }> = (props, { slots }) =>
    h(
      element as Component,
      { 'data-slot': slot, ...marks, class: cn(classes, props.class) || undefined },
      typeof element === 'string' ? slots.default?.() : slots,
    )
  Part.props = ['class']
  Part.displayName = slot
  return Part
}
