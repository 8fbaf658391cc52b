/*
 * Mounts the layout with an input in each panel and takes it from a wide window to a narrow one,
 * into the detail and to the back button. The same two elements are checked throughout, so a panel
 * that was built anew instead of hidden would fail.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { createI18n } from 'vue-i18n'
import MasterDetailSidebarLayout from './index.vue'

const isCompact = ref(false)
// The mock is hoisted above the imports, but `isCompact` is read only when the layout calls the
// function, and exists by then.
vi.mock('@/utils/environment', () => ({ useCompactShell: () => isCompact }))
afterEach(() => void (isCompact.value = false))

it('shows one panel at a time in a narrow window, and keeps what the other holds', async () => {
  const layout = mount(MasterDetailSidebarLayout, {
    slots: { 'sidebar-content': '<input id="master" />', detail: '<input id="detail" />' },
    global: {
      plugins: [createI18n({ legacy: false, locale: 'en', messages: { en: { common: { back: 'Back' } } } })],
    },
    attachTo: document.body,
  })
  const panels = ['master', 'detail'].map((id) => layout.get<HTMLInputElement>(`#${id}`))
  const shown = () => panels.filter((panel) => panel.isVisible()).map(({ element }) => element.id)
  expect(shown()).toEqual(['master', 'detail'])

  isCompact.value = true
  await nextTick()
  expect(shown()).toEqual(['master'])
  await panels[0]!.setValue('typed')
  // Focus starts in the panel about to be hidden, so the later check shows that it moved.
  panels[0]!.element.focus()

  await layout.setProps({ detailOpen: true })
  await vi.waitFor(() => expect(shown()).toEqual(['detail']))
  expect(document.activeElement!.contains(panels[1]!.element)).toBe(true)
  // The click only emits: `detailOpen` stays set, as closing is up to the parent.
  await layout.get('button').trigger('click')
  expect(layout.emitted('closeDetail')).toHaveLength(1)
  expect(panels[0]!.element.value).toBe('typed')
  layout.unmount()
})
