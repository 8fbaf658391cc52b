import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import { useRenameDialog } from './useRenameDialog'

it('has a typed name again after the page has ended, until it is given up, saved or out of date', async () => {
  const open = (current = 'Tides') => {
    const dialog = useRenameDialog(
      async () => {},
      () => '',
    )
    dialog.show({ id: 'a' }, current)
    return dialog
  }
  const type = async (text: string) => {
    const dialog = open()
    dialog.name.value = text
    await nextTick()
    return dialog
  }
  await type('Tides of')
  expect([open().name.value, open('Harbour').name.value]).toEqual(['Tides of', 'Harbour'])

  const cancelled = await type('Tides of May')
  cancelled.open.value = false
  await nextTick()
  expect(open().name.value).toBe('Tides')

  const saved = await type('Tides of June')
  await saved.confirm()
  await nextTick()
  expect(open().name.value).toBe('Tides')
})
