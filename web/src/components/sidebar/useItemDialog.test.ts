/*
 * Checks how a dialog for one item runs its action: whether it stays open, and whom a late answer
 * concerns. The action is a mock or a promise that the test resolves itself.
 */
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { useItemDialog } from './useItemDialog'

/**
 * vi.mock is moved above the imports, so the mock that its factory uses has to be hoisted too.
 */
const toastApiError = vi.hoisted(() => vi.fn())
vi.mock('@/lib/api-error-toast', () => ({ toastApiError }))

it('stays open after a failure, and closes once its action has succeeded', async () => {
  const act = vi.fn().mockRejectedValueOnce(new Error('no')).mockResolvedValue(undefined)
  const dialog = useItemDialog<{ id: string }>(act, () => 'Failed')
  dialog.show({ id: 'a' })
  await dialog.confirm()
  expect(toastApiError).toHaveBeenCalledWith(new Error('no'), 'Failed')
  expect(dialog.open.value).toBe(true)

  // The second confirm comes while the first is running and must be ignored: one failed call and
  // one successful make two.
  await Promise.all([dialog.confirm(), dialog.confirm()])
  expect(act).toHaveBeenCalledTimes(2)
  expect(dialog.open.value).toBe(false)
})

it('leaves the dialog alone that was opened for another session meanwhile', async () => {
  let answer = () => {}
  const dialog = useItemDialog(
    () => new Promise<void>((resolve) => (answer = resolve)),
    () => '',
  )
  dialog.show({ id: 'a' })
  void dialog.confirm()
  dialog.open.value = false
  dialog.show({ id: 'b' })
  // Otherwise its field would take no name until the slow server has answered.
  expect(dialog.isRunning.value).toBe(false)
  // Two names for the same session could arrive in the wrong order.
  dialog.show({ id: 'a' })
  expect(dialog.isRunning.value).toBe(true)
  answer()
  await nextTick()
  await nextTick()
  // The answer ends the run for "a" but belongs to an earlier opening, so it doesn't close this
  // one.
  expect([dialog.open.value, dialog.isRunning.value]).toEqual([true, false])
})
