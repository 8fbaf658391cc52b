import { RadioGroupItem as Radio, RadioGroupRoot, SelectValue as Value } from 'reka-ui'
import { styledPart } from '../../lib/styled-part'

export const SelectValue = styledPart('select-value', Value)
export const RadioGroup = styledPart('radio-group', RadioGroupRoot, 'grid gap-3')
export const RadioGroupItem = styledPart('radio-group-item', Radio, [
  'peer relative size-3.5 shrink-0 cursor-pointer rounded-full border border-faint-foreground/70 bg-transparent outline-hidden',
  'transition-[border-color,border-width] duration-100 hover:border-muted-foreground',
  'data-[state=checked]:border-[0.25rem] data-[state=checked]:border-primary',
  // The click target is larger than the circle. It is placed from inside the border, which the choice thickens.
  'after:absolute after:-inset-2.25 data-[state=checked]:after:-inset-3',
  'focus-visible:ring-2 focus-visible:ring-focus disabled:cursor-not-allowed disabled:opacity-40',
])
