import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { useFocusKeeper } from './focus-keeper'

it.each([
  ['text field to the next button, not to the picker before it', '<input>', 'Add'],
  ['button to the picker beside it', '<button></button>', 'Role'],
])('hands the focus of a removed %s', async (_case, lost, heir) => {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(useFocusKeeper)
  HTMLElement.prototype.checkVisibility ??= () => true
  document.body.innerHTML = `<div><div>${lost}<button role="combobox">Role</button><button>Add</button></div></div>`
  const control = document.querySelector<HTMLElement>('input, button')!
  control.focus()
  control.blur()
  control.remove()
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe(heir))
})
