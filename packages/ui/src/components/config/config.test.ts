import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { ConfigProvider } from './index'
import { RangeCalendar } from '../dates'
import { NumberField } from '../inputs'

it('lets nothing on a Japanese page speak English', () => {
  const page = mount(
    {
      components: { ConfigProvider, NumberField, RangeCalendar },
      template: `
        <ConfigProvider locale="ja" :translations="{ calendarPrev: '前のページ', calendarNext: '次のページ' }">
          <NumberField aria-label="サイズ" /><RangeCalendar />
        </ConfigProvider>`,
    },
    { attachTo: document.body },
  )
  const spoken = page
    .findAll('[aria-label], [aria-roledescription]')
    .flatMap((part) => [part.attributes('aria-label'), part.attributes('aria-roledescription')])
  expect(spoken).toContain('前のページ')
  expect(spoken.filter((text) => /[a-z]/i.test(text ?? ''))).toEqual([])
  page.unmount()
})
