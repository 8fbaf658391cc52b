import { onMounted, onUpdated } from 'vue'

const FORM_CONTROLS = [
  'input:not([type=hidden])',
  'textarea',
  'select',
  ...['switch', 'checkbox', 'combobox', 'radiogroup', 'slider', 'spinbutton'].map((role) => `[role=${role}]`),
].join()
const TEXT_BUTTONS = 'button:not([role], [aria-label], [aria-describedby])'

/**
 * A row's label stands beside its control, but nothing in the page says that they belong together. A form control
 * without a name of its own takes the label as its name and the description as its explanation. A button is named by its
 * text, but rows share texts such as "Add": the label explains it.
 */
export function useNamedControls(
  findArea: () => HTMLElement | null,
  labelId: string,
  descriptionId: () => string | undefined,
  label: () => string,
) {
  function nameControls() {
    const area = findArea()
    for (const button of area?.querySelectorAll(TEXT_BUTTONS) ?? []) {
      if (label() && !button.textContent.includes(label())) button.setAttribute('aria-describedby', labelId)
    }
    for (const control of area?.querySelectorAll<HTMLElement>(FORM_CONTROLS) ?? []) {
      const named = control.closest('[aria-label], [aria-labelledby], [aria-hidden=true]')
      if (area!.contains(named) || (control as HTMLInputElement).labels?.length) continue
      control.setAttribute('aria-labelledby', labelId)
      const description = descriptionId()
      if (description && !control.hasAttribute('aria-describedby')) {
        control.setAttribute('aria-describedby', description)
      }
    }
  }
  onMounted(nameControls)
  onUpdated(nameControls)
}
