import {
  PopoverAnchor as Anchor,
  PopoverTrigger as OpenedByPress,
  TooltipTrigger as OpenedByRest,
} from 'reka-ui'
import { styledPart } from '../../lib/styled-part'

export const PopoverAnchor = styledPart('popover-anchor', Anchor)
export const PopoverTrigger = styledPart('popover-trigger', OpenedByPress)
export const TooltipTrigger = styledPart('tooltip-trigger', OpenedByRest)
