import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { useFocusKeeper } from './focus-keeper'

function startKeeper() {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(useFocusKeeper)
  HTMLElement.prototype.checkVisibility ??= () => true
}

it.each([
  ['text field to the next button, not to the picker before it', '<input>', 'Add'],
  ['button to the picker beside it', '<button></button>', 'Role'],
])('hands the focus of a removed %s', async (_case, lost, heir) => {
  startKeeper()
  document.body.innerHTML = `<div><div>${lost}<button role="combobox">Role</button><button>Add</button></div></div>`
  const control = document.querySelector<HTMLElement>('input, button')!
  control.focus()
  control.blur()
  control.remove()
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe(heir))
})

it.each(['switch', 'combobox'])(
  'goes from a deleted row to the next row itself, not to its %s',
  async (role) => {
    startKeeper()
    const row = `<li><button role="${role}"></button><button>Delete</button></li>`
    document.body.innerHTML = `<div><ul>${row}${row}</ul></div>`
    const [deleted, next] = document.querySelectorAll('li')
    const control = deleted!.querySelector<HTMLElement>(':not([role])')!
    control.focus()
    control.blur()
    deleted!.remove()
    await vi.waitFor(() => expect(document.activeElement).toBe(next))
  },
)
