/*
 * Makes the import of docx-preview throw, as when its code can't be fetched, and mounts the
 * preview of a Word file. The preview has to show the general loading failure and a single toast.
 */
import { toasts } from '@tavro/ui'
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import DocumentPreview from './document-preview.vue'

vi.mock('docx-preview', () => {
  throw new TypeError('Failed to fetch dynamically imported module')
})

it('blames no Word document for code that could not be loaded', async () => {
  await i18nReady
  const props = { blob: new Blob(['x']), kind: 'docx', filename: 'a.docx' } as const
  const preview = mount(DocumentPreview, { props, global: { plugins: [i18n] } })
  await vi.waitFor(() => expect(toasts).toHaveLength(1))
  await vi.waitFor(() => expect(preview.text()).toBe('Failed to load'))
  preview.unmount()
})
