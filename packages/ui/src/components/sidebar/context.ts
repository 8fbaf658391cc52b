import { createContext } from 'reka-ui'
import type { ComputedRef, Ref } from 'vue'

export const SIDEBAR_COOKIE_NAME = 'sidebar_state'
export const SIDEBAR_COOKIE_MAX_AGE = 60 * 60 * 24 * 7
export const SIDEBAR_WIDTH = '14rem'
export const SIDEBAR_WIDTH_ICON = '3rem'

/** Whether the reader left the column open, read once when the page starts. */
export const wasLeftOpen = !globalThis.document?.cookie.includes(`${SIDEBAR_COOKIE_NAME}=false`)

export interface SidebarContext {
  state: ComputedRef<'expanded' | 'collapsed'>
  open: ComputedRef<boolean>
  setOpen: (open: boolean) => void
  toggleSidebar: () => void
  isMobile: Ref<boolean>
  /** For a page that shows the column in a drawer when the window is narrow; the column itself ignores it. */
  openMobile: Ref<boolean>
  setOpenMobile: (open: boolean) => void
}

/** The state of the column around; throws outside a `SidebarProvider`. */
export const [useSidebar, provideSidebar] = createContext<SidebarContext>('SidebarProvider')
