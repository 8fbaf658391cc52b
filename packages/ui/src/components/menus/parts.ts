import {
  ContextMenuSeparator as ContextSeparator,
  ContextMenuTrigger as ContextTrigger,
  DropdownMenuRadioGroup as DropdownRadioGroup,
  DropdownMenuSeparator as DropdownSeparator,
  DropdownMenuTrigger as DropdownTrigger,
} from 'reka-ui'
import { styledPart } from '../../lib/styled-part'
import { menuSeparatorClass } from './classes'

export const ContextMenuTrigger = styledPart('context-menu-trigger', ContextTrigger)
export const ContextMenuSeparator = styledPart('context-menu-separator', ContextSeparator, menuSeparatorClass)
/** Its rows lie in the menu's own list. */
export const DropdownMenuRadioGroup = styledPart('dropdown-menu-radio-group', DropdownRadioGroup, 'contents')
export const DropdownMenuTrigger = styledPart('dropdown-menu-trigger', DropdownTrigger)
export const DropdownMenuSeparator = styledPart(
  'dropdown-menu-separator',
  DropdownSeparator,
  menuSeparatorClass,
)
