import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { reactive } from 'vue'
import { i18n } from '@/i18n'
import { fromCron, toCron } from '@/utils/cron-pattern'
import SchedulePatternFields from './schedule-pattern-fields.vue'

it.each(['0 9,18 * * *', '30 9 1,15 * *'])(
  'keeps "%s" when its fields are only passed through',
  async (pattern) => {
    const state = reactive(fromCron(pattern))
    const props = { id: 'pattern', submitted: false, modelValue: state }
    const fields = mount(SchedulePatternFields, { props, global: { plugins: [i18n] } })
    for (const field of fields.findAll('input')) {
      await field.trigger('focus')
      await field.trigger('blur')
    }
    expect(toCron(state)).toBe(pattern)
  },
)
