import { UI_STROKE_WIDTH } from '../icons/with-ui-stroke'

/** The look that menus share with the panels built like them: selects, command lists, searchable pickers. */

const shell =
  'z-overlay rounded-menu-shell border border-border-menu bg-popover text-popover-foreground shadow-dropdown outline-hidden'

export const menuContentClass = `${shell} [--motion-duration:75ms] data-[state=open]:animate-enter data-[state=closed]:animate-exit`

/** The same shell for panels that are not menus: a column that clips its overflow. */
export const menuChromeClass = `${shell} flex min-h-0 flex-col overflow-hidden`

/** Motion of a panel that grows out of its trigger. */
export const menuAnchoredMotionClass =
  'origin-(--reka-popper-transform-origin) [--motion-scale:0.95] data-[state=open]:animate-enter data-[state=open]:[--motion-duration:150ms] data-[state=open]:[--motion-ease:var(--ease-out-expo)] data-[state=closed]:animate-exit data-[state=closed]:[--motion-duration:120ms] motion-reduce:animate-none!'

export const menuSlideClass =
  'data-[side=bottom]:[--motion-y:-0.25rem] data-[side=top]:[--motion-y:0.25rem] data-[side=left]:[--motion-x:0.25rem] data-[side=right]:[--motion-x:-0.25rem]'

/** The list in a menu. */
export const menuViewportClass = 'menu-viewport flex flex-col gap-(--menu-row-gap) p-(--menu-frame)'

/** The least width of a menu, but never more than a narrow window has. */
export const menuWidthClass = 'min-w-[min(var(--menu-min-width),calc(100vw-1rem))]'

/** A whole menu panel: it grows out of its trigger and never leaves the window. */
export const menuPanelClass = [
  menuWidthClass,
  menuContentClass,
  menuAnchoredMotionClass,
  'flex max-h-(--reka-popper-available-height) max-w-(--reka-popper-available-width) flex-col overflow-hidden',
].join(' ')

export const menuSearchHeaderClass =
  'flex h-10 shrink-0 items-center gap-2 border-b border-border-soft px-3 [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted-foreground'
export const menuSearchInputClass =
  'h-full w-full min-w-0 flex-1 bg-transparent text-control outline-hidden placeholder:text-muted-foreground pointer-coarse:text-title'

export const menuItemClass = [
  'menu-item relative min-h-(--menu-leading) w-full min-w-0 cursor-default rounded-md text-control outline-hidden select-none',
  'transition-colors duration-[60ms] data-highlighted:bg-accent data-disabled:pointer-events-none data-disabled:opacity-40',
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4 [&_svg:not([class*='text-'])]:text-foreground",
].join(' ')

/** Content that lines up with the text of rows that begin with an icon. */
export const menuInsetClass = 'data-inset:pl-(--menu-leading)'

export const menuDestructiveItemClass =
  'data-[variant=destructive]:text-destructive data-[variant=destructive]:data-highlighted:bg-destructive-soft data-[variant=destructive]:[&_svg]:text-destructive!'

export const menuSeparatorClass = 'pointer-events-none h-px shrink-0 bg-border-soft'
export const menuLabelClass = 'px-2 py-1.5 font-medium text-body text-muted-foreground select-none'

/** Stroke width of the small marks in rows, such as a submenu's chevron. */
export const menuIndicatorStrokeWidth = UI_STROKE_WIDTH

/** A trigger that looks like a field and shows a choice: selects, date ranges, pickers. */
export const selectTriggerClass = [
  'field-edge flex min-w-0 cursor-pointer items-center justify-between gap-2 px-3 text-foreground whitespace-nowrap outline-hidden select-none',
  'disabled:cursor-not-allowed disabled:opacity-40 data-placeholder:text-muted-foreground',
  'data-[size=sm]:h-8 data-[size=sm]:text-body data-[size=default]:h-9 data-[size=default]:text-label data-[size=lg]:h-10 data-[size=lg]:text-control',
  '*:data-[slot=select-value]:min-w-0 *:data-[slot=select-value]:truncate',
  '*:data-[slot=select-value]:has-[>*]:flex *:data-[slot=select-value]:has-[>*]:items-center *:data-[slot=select-value]:has-[>*]:gap-2',
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4 [&_svg:not([class*='text-'])]:text-muted-foreground",
].join(' ')
