import { h, type FunctionalComponent } from 'vue'
import { cn, type ClassValue } from '../../lib'
import { slotRows } from '../../lib/slot-rows'
import { styledPart } from '../../lib/styled-part'

export const KbdGroup = styledPart('kbd-group', 'kbd', 'inline-flex items-center gap-1 font-sans')

// A list may hold nothing but list items, and an item may be a link or a button: each gets an element around it.
export const ItemGroup: FunctionalComponent<{ class?: ClassValue }> = (props, { slots }) =>
  h(
    'div',
    { 'data-slot': 'item-group', role: 'list', class: cn('flex flex-col', props.class) },
    slotRows(slots.default?.()).map((item) =>
      h('div', { role: 'listitem', key: item.key ?? undefined, class: 'flex flex-col' }, [item]),
    ),
  )
ItemGroup.props = ['class']
