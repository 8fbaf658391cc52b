/*
 * Checks where the focus lands once the focused element has left the page. Each case starts the
 * keeper in an effect scope on a fresh copy of one small page, focuses the Delete button, removes
 * elements and waits for the new active element.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { useFocusKeeper, useFocusSuccessor } from './focus-keeper'

const PAGE = `
  <main>
    <h1>Members</h1>
    <section>
      <ul>
        <li id="first"><button>Role</button><button id="delete">Delete</button></li>
        <li id="next"><button>Role</button><button>Delete</button></li>
      </ul>
      <button>Add</button>
    </section>
  </main>`

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

it.each([
  ['button', '#delete', '#first'],
  ['row', '#first', '#next'],
  ['list', 'ul', 'section'],
  ['section', 'section', 'h1'],
])('leads from a removed %s to what is left around it, and to no control', async (_case, lost, heir) => {
  startKeeper()
  find('#delete').focus()
  remove(find(lost))
  await vi.waitFor(() => expect(document.activeElement).toBe(find(heir)))
})

it('leads to the successor that the nearest area names', async () => {
  const scope = startKeeper()
  scope.run(() =>
    useFocusSuccessor(
      () => find('ul'),
      () => find('section > button'),
    ),
  )
  find('#delete').focus()
  // With both rows gone the list is empty, and the named successor, the Add button, takes the
  // focus although it is a control.
  remove(find('#first'), find('#next'))
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('Add'))
})

function startKeeper() {
  // Filled in only where the test's document lacks it; every element then counts as visible.
  HTMLElement.prototype.checkVisibility ??= () => true
  document.body.innerHTML = PAGE
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(useFocusKeeper)
  return scope
}

function remove(...elements: HTMLElement[]) {
  // Unlike a browser, the test's document does not report that the focus is lost.
  ;(document.activeElement as HTMLElement).blur()
  for (const element of elements) element.remove()
}
