/**
 * Moves the focus on after a pick in a menu, whose button may be disabled or gone by then. A menu that closes without a
 * pick returns the focus to its button as usual.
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
