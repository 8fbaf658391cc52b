/*
 * Pins down which name a fresh rename dialog starts with after an earlier dialog for the same item
 * was typed in, cancelled or confirmed.
 */
import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import { useRenameDialog } from './useRenameDialog'

it('has a typed name again after the page has ended, until it is given up, saved or out of date', async () => {
  // Each call builds a new dialog, so nothing can carry over in the refs of an earlier one.
  const open = async (current = 'Tides') => {
    const dialog = useRenameDialog(
      async () => {},
      () => '',
    )
    await dialog.show({ id: 'a' }, current)
    return dialog
  }
  const type = async (text: string) => {
    const dialog = await open()
    dialog.name.value = text
    // Lets watchers of the name run before the next dialog opens.
    await nextTick()
    return dialog
  }
  await type('Tides of')
  expect((await open()).name.value).toBe('Tides of')
  expect((await open('Harbour')).name.value).toBe('Harbour')

  const cancelled = await type('Tides of May')
  cancelled.open.value = false
  await nextTick()
  expect((await open()).name.value).toBe('Tides')

  const saved = await type('Tides of June')
  await saved.confirm()
  await nextTick()
  expect((await open()).name.value).toBe('Tides')
})
