import { Check } from '@lucide/vue'
import {
  ContextMenuItem as ContextItem,
  DropdownMenuItem as DropdownItem,
  type DropdownMenuItemEmits,
  DropdownMenuItemIndicator,
  type DropdownMenuItemProps,
  DropdownMenuRadioItem as DropdownRadioItem,
  type DropdownMenuRadioItemProps,
} from 'reka-ui'
import { h, type Component, type FunctionalComponent } from 'vue'
import { cn, type ClassValue } from '../../lib'
import { menuDestructiveItemClass, menuInsetClass, menuItemClass } from './classes'

interface ItemProps extends DropdownMenuItemProps {
  /** Lines the text up with rows that begin with an icon. */
  inset?: boolean
  variant?: 'default' | 'destructive'
  class?: ClassValue
}

/** A menu row that can be chosen. The toolkit's own props are passed on unchanged. */
function menuItem(slot: string, item: Component) {
  const Item: FunctionalComponent<ItemProps, DropdownMenuItemEmits> = (props, { slots }) =>
    h(
      item,
      {
        'data-slot': slot,
        'data-inset': props.inset ? '' : undefined,
        'data-variant': props.variant ?? 'default',
        class: cn(menuItemClass, menuInsetClass, menuDestructiveItemClass, props.class),
      },
      slots,
    )
  Item.props = { inset: Boolean, variant: String, class: null } as never
  Item.displayName = slot
  return Item
}

export const ContextMenuItem = menuItem('context-menu-item', ContextItem)
export const DropdownMenuItem = menuItem('dropdown-menu-item', DropdownItem)

type RadioItemProps = DropdownMenuRadioItemProps & { class?: ClassValue }

/** One of several choices, with a mark at its end while it is the value of its group. */
export const DropdownMenuRadioItem: FunctionalComponent<RadioItemProps, DropdownMenuItemEmits> = (
  props,
  { slots },
) =>
  h(
    DropdownRadioItem as Component,
    { 'data-slot': 'dropdown-menu-radio-item', class: cn(menuItemClass, props.class) },
    () => [slots.default?.(), h(DropdownMenuItemIndicator, { asChild: true }, () => h(Check))],
  )
DropdownMenuRadioItem.props = { class: null } as never
