/**
 * Moves the focus after a pick in a menu whose button is disabled while the pick is applied. A menu that closes without
 * a pick returns the focus to its button as usual.
 */
export function useMenuPick(afterPick: () => void) {
  let hasPicked = false
  return {
    pick(action: () => unknown) {
      hasPicked = true
      action()
    },
    onCloseAutoFocus(event: Event) {
      if (!hasPicked) return
      hasPicked = false
      event.preventDefault()
      afterPick()
    },
  }
}
