export { ContextMenuRoot as ContextMenu, DropdownMenuRoot as DropdownMenu, DropdownMenuSub } from 'reka-ui'
export * from './classes'
export { ContextMenuItem, DropdownMenuItem, DropdownMenuRadioItem } from './items'
export {
  ContextMenuSeparator,
  ContextMenuTrigger,
  DropdownMenuRadioGroup,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from './parts'
export { useSubmenuAlignment, type SubmenuAlignment } from './submenu-alignment'
export { default as ContextMenuContent } from './ContextMenuContent.vue'
export { default as DropdownMenuContent } from './DropdownMenuContent.vue'
export { default as DropdownMenuLabel } from './DropdownMenuLabel.vue'
export { default as DropdownMenuSubContent } from './DropdownMenuSubContent.vue'
export { default as DropdownMenuSubTrigger } from './DropdownMenuSubTrigger.vue'
export { default as DropdownMenuSummary } from './DropdownMenuSummary.vue'
export { default as MenuScrollArea } from './MenuScrollArea.vue'
export { default as ScrollArea } from './ScrollArea.vue'
export { default as ScrollBar } from './ScrollBar.vue'
