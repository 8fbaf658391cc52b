/**
 * A pick in these menus disables their button while it is applied, so the focus can't return there. `afterPick` moves
 * it on; a menu that closes without a pick gives it back as usual.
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
