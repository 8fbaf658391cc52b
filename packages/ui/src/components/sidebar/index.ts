export { DialogRoot as Sheet } from 'reka-ui'
export {
  SIDEBAR_COOKIE_MAX_AGE,
  SIDEBAR_COOKIE_NAME,
  SIDEBAR_WIDTH,
  SIDEBAR_WIDTH_ICON,
  useSidebar,
  type SidebarContext,
} from './context'
export {
  SheetDescription,
  SheetHeader,
  SheetOverlay,
  SheetTitle,
  SidebarFooter,
  SidebarGroup,
  SidebarGroupContent,
  SidebarHeader,
  SidebarInset,
  SidebarMenu,
  SidebarMenuItem,
} from './parts'
export { createScrollHover } from './scroll-hover'
export { default as SheetContent } from './SheetContent.vue'
export { default as Sidebar } from './Sidebar.vue'
export { default as SidebarContent } from './SidebarContent.vue'
export { default as SidebarGroupLabel } from './SidebarGroupLabel.vue'
export { default as SidebarProvider } from './SidebarProvider.vue'
