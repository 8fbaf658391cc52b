/** A toast lies over an open dialog: pressing it is no press outside, which would close the dialog. */
export function keepOpenForToasts(event: CustomEvent<{ originalEvent: Event }>) {
  const pressed = event.detail.originalEvent.target
  if (pressed instanceof Element && pressed.closest('.tavro-toast')) event.preventDefault()
}
