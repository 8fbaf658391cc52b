/*
 * Mounts a lazy pane whose first load fails, and follows it from the failure display through a
 * retry to the loaded content. In between, unsaved text is put in the store to see that the reload
 * button is disabled by it while the retry still works.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { i18n, i18nReady } from '@/i18n'
import { createTestChat, createTestPinia, stubMedia } from '@/store/workspace-tabs/workspace-tabs.fixtures'
import { lazyPanel } from './lazy-panel'

it('loads a pane again on request, and never at the price of unsaved edits', async () => {
  await i18nReady
  stubMedia()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const Pane = defineComponent({
    props: ['path'],
    setup:
      ({ path }) =>
      () =>
        h('p', `Shows ${path}`),
  })
  // The first call fails and later ones succeed. The plain object needs `__esModule`, as Vue takes
  // the `default` of a loaded value only if it looks like a module.
  const load = vi
    .fn()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue({ __esModule: true, default: Pane })
  const { pinia, store } = createTestPinia(createTestChat())
  const page = mount(lazyPanel(load), { props: { path: 'a.md' }, global: { plugins: [pinia, i18n] } })
  await flushPromises()
  const [retry, reload] = page.findAll('button')
  expect(reload!.attributes('disabled')).toBeUndefined()
  // The unsaved text belongs to `b.md`, not to the `a.md` shown here: edits in another file block
  // the reload as well.
  store.keepUnsavedText('juno', 'file:b.md', { content: 'b', originalContent: '', baseRevision: '' })
  await flushPromises()
  expect(reload!.attributes('disabled')).toBeDefined()
  await retry!.trigger('click')
  await flushPromises()
  expect(page.text()).toBe('Shows a.md')
})
