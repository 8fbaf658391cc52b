import { defineComponent, h } from 'vue'
import { LONG_LIST } from '../../lib/row-window'
import { slotRows } from '../../lib/slot-rows'
import { LongSelectRows } from './LongSelectRows'

/** The rows of a select's list or group, drawn through a window when there are many. */
export const SelectRows = defineComponent({
  name: 'SelectRows',
  setup(_, { slots }) {
    return () => {
      const content = slots.default?.()
      const rows = slotRows(content)
      return rows.length > LONG_LIST ? h(LongSelectRows, { rows }) : content
    }
  },
})
