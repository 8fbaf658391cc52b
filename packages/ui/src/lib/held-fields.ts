function refuse(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}
const refuseKey = (event: KeyboardEvent) => ['Tab', 'Escape'].includes(event.key) || refuse(event)

/**
 * Attributes of the element around a dialog's fields. While the dialog saves, the fields take no change, which would go
 * with the dialog when it closes. They keep their look, since most saves last only a moment, and the focus.
 */
export const heldFields = (isSaving: boolean) =>
  isSaving
    ? {
        onBeforeinputCapture: refuse,
        onClickCapture: refuse,
        onKeydownCapture: refuseKey,
        onPointerdownCapture: (event: Event) => event.stopImmediatePropagation(),
      }
    : {}
