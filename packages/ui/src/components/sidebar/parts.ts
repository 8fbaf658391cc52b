import { DialogOverlay, DialogTitle } from 'reka-ui'
import type { ClassValue } from '../../lib'
import { styledPart } from '../../lib/styled-part'
import { DialogDescription } from '../dialogs'
import { scrimClass } from '../dialogs/classes'

/** Marked twice: data-slot for all parts of the kit, data-sidebar for styles that reach into a column. */
const part = (name: string, tag: string, classes: ClassValue) =>
  styledPart(`sidebar-${name}`, tag, classes, { 'data-sidebar': name })

export const SidebarHeader = part('header', 'div', 'flex flex-col gap-2 border-b border-sidebar-border p-2')
export const SidebarFooter = part('footer', 'div', 'flex flex-col gap-2 p-2')
export const SidebarGroup = part('group', 'div', 'relative flex w-full min-w-0 flex-col p-2')
export const SidebarGroupContent = part('group-content', 'div', 'w-full text-body')
export const SidebarMenu = part('menu', 'ul', 'flex w-full min-w-0 flex-col gap-1')
export const SidebarMenuItem = part('menu-item', 'li', 'group/menu-item relative')

/** The main area beside the column. Next to an inset column it becomes a card that stands off from the window. */
export const SidebarInset = styledPart('sidebar-inset', 'main', [
  'relative flex min-w-0 flex-1 flex-col bg-background',
  'md:peer-data-[variant=inset]:m-2 md:peer-data-[variant=inset]:rounded-xl md:peer-data-[variant=inset]:shadow-raised',
  'md:peer-data-[variant=inset]:peer-data-[state=expanded]:ml-0',
])

export const SheetHeader = styledPart('sheet-header', 'div', 'flex flex-col gap-1.5 p-4')
export const SheetOverlay = styledPart('sheet-overlay', DialogOverlay, [
  scrimClass,
  '[--motion-duration:150ms]',
])
export const SheetTitle = styledPart(
  'sheet-title',
  DialogTitle,
  'text-title font-semibold text-foreground wrap-anywhere',
)
export const SheetDescription = styledPart('sheet-description', DialogDescription)
