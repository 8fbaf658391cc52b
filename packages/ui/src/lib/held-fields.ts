function refuse(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}
/**
 * Whether a key works all the same. A closing dialog keeps the focus for a moment, in which no shortcut must be lost.
 * Text that one types with such keys is refused as input.
 */
const passes = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
  altKey || ctrlKey || metaKey || key === 'Tab' || key === 'Escape'

/**
 * Attributes of the element around a dialog's fields. While the dialog saves, the fields take no change, which would go
 * with the dialog when it closes. They keep their look, since most saves last only a moment, and the focus.
 */
export const heldFields = (isSaving: boolean) =>
  isSaving
    ? {
        onBeforeinputCapture: refuse,
        onClickCapture: refuse,
        onKeydownCapture: (event: KeyboardEvent) => passes(event) || refuse(event),
        onPointerdownCapture: (event: Event) => event.stopImmediatePropagation(),
      }
    : {}
