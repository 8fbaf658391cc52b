/*
 * Runs the print composable in an empty component with a stubbed `print` and a fake clock. It then
 * ends printing by focus, by another print and by unmounting, checking the title each time.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import { useDocumentPrint } from './useDocumentPrint'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('gives the title back however printing ends, and takes its page rule along', () => {
  vi.useFakeTimers()
  vi.stubGlobal('print', () => {})
  document.title = 'Tavro'
  let print!: (title: string) => void
  const page = mount(
    defineComponent(() => {
      print = useDocumentPrint()
      return () => null
    }),
  )

  print('INV-1')
  print('INV-2')
  window.dispatchEvent(new Event('focus'))
  // The second print first restored 'Tavro', so 'INV-1' is not kept as the former title. This
  // focus came before the 300 ms had passed and is ignored.
  expect(document.title).toBe('INV-2')
  vi.advanceTimersByTime(300)
  window.dispatchEvent(new Event('focus'))
  expect(document.title).toBe('Tavro')

  print('INV-3')
  expect(document.querySelector('[data-invoice-page-rule]')).not.toBeNull()
  page.unmount()
  expect(document.title).toBe('Tavro')
  expect(document.querySelector('[data-invoice-page-rule]')).toBeNull()
})
