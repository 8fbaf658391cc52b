import {
  AccordionItem as Item,
  AccordionRoot,
  AvatarRoot,
  CollapsibleContent as Content,
  CollapsibleRoot,
  CollapsibleTrigger as Trigger,
} from 'reka-ui'
import { styledPart } from '../../lib/styled-part'

export const Accordion = styledPart('accordion', AccordionRoot, 'w-full')
export const AccordionItem = styledPart('accordion-item', Item, 'border-b border-border last:border-b-0')
export const Avatar = styledPart(
  'avatar',
  AvatarRoot,
  'relative flex size-8 shrink-0 overflow-hidden rounded-full',
)
export const Collapsible = styledPart('collapsible', CollapsibleRoot)
export const CollapsibleContent = styledPart('collapsible-content', Content)
export const CollapsibleTrigger = styledPart('collapsible-trigger', Trigger, 'cursor-pointer')
