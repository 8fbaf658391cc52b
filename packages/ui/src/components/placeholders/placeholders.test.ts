import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { nextTick, ref } from 'vue'
import {
  Pagination,
  PaginationContent,
  PaginationEllipsis,
  PaginationItem,
  PaginationNext,
  PaginationPrevious,
  PanePlaceholder,
  Progress,
} from './index'

function pages(start: number) {
  const page = ref(start)
  const total = ref(100)
  const row = mount(
    {
      components: {
        Pagination,
        PaginationContent,
        PaginationEllipsis,
        PaginationItem,
        PaginationNext,
        PaginationPrevious,
      },
      setup: () => ({ page, total }),
      template: `<Pagination v-model:page="page" :total="total" :items-per-page="10" :sibling-count="1" show-edges>
        <PaginationContent v-slot="{ items }">
          <PaginationPrevious aria-label="前へ" />
          <template v-for="(item, index) in items" :key="index">
            <PaginationItem v-if="item.type === 'page'" :value="item.value" :is-active="item.value === page" />
            <PaginationEllipsis v-else />
          </template>
          <PaginationNext />
        </PaginationContent>
      </Pagination>`,
    },
    { attachTo: document.body },
  )
  return { page, total, row }
}

it('lists the pages around the current one, and marks it alone', () => {
  const { row } = pages(5)
  expect(row.text().replaceAll('More pages', '…')).toBe('1…456…10')
  expect(row.findAll('[aria-current]').map((item) => item.text())).toEqual(['5'])
})

it('steps to the last page and keeps the focus on the step that got there', async () => {
  const { page, row } = pages(9)
  const next = row.get<HTMLButtonElement>('[aria-label="Go to next page"]')
  next.element.focus()
  await next.trigger('click')
  expect(page.value).toBe(10)
  expect(next.attributes()).toMatchObject({ 'aria-disabled': 'true', 'data-slot': 'pagination-next' })
  expect(next.element.disabled).toBe(false)
  await next.trigger('click')
  expect(page.value).toBe(10)
  await row.get('[aria-label="前へ"]').trigger('click')
  expect(page.value).toBe(9)
})

it('moves to the last page there is when the list got shorter', async () => {
  const { page, total } = pages(10)
  total.value = 85
  await nextTick()
  expect(page.value).toBe(9)
})

it.each([
  [{ loading: true, title: 'Select a Bot' }, 'text'],
  [{ title: 'Select a Bot' }, 'Select a Bottext'],
  [{}, 'icontextaction'],
])('draws one form of the pane placeholder: %o', (props, text) => {
  const pane = mount(PanePlaceholder, {
    props,
    slots: { default: 'text', icon: '<i>icon</i>', action: '<b>action</b>' },
  })
  expect(pane.text()).toBe(text)
  expect(pane.find('[data-slot=spinner]').exists()).toBe('loading' in props)
})

it.each([
  [undefined, 100, '0'],
  [20, 80, '20'],
  [100, 0, '100'],
])('fills the progress bar to %s percent', (modelValue, shift, announced) => {
  const bar = mount(Progress, { props: { modelValue } })
  expect(bar.attributes('aria-valuenow')).toBe(announced)
  expect(bar.get('[data-slot=progress-indicator]').attributes('style')).toContain(`translateX(-${shift}%)`)
})
