import { computed, ref, watch } from 'vue'

/**
 * Attributes that disable a control. The platform takes the focus from a disabled control, as many are while their work
 * runs. So a focused one is only marked as disabled, and ignores the user, until the focus is elsewhere.
 */
export function useDisabling(isDisabled: () => boolean | undefined, kind: 'button' | 'field' = 'button') {
  let hasFocus = false
  const keepsFocus = ref(false)
  watch(isDisabled, (disabled) => (keepsFocus.value = disabled === true && hasFocus))

  const focus = {
    onFocus() {
      hasFocus = true
    },
    onBlur({ target }: FocusEvent) {
      // The window has lost the focus, or the control's own menu has it.
      const button = target as Element
      if (document.activeElement === button || button.getAttribute('aria-expanded') === 'true') return
      hasFocus = keepsFocus.value = false
    },
  }
  function refuse(event: Event) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const refuseKey = (event: KeyboardEvent) => {
    if (event.key === 'Enter' || (kind === 'button' && event.key === ' ')) refuse(event)
  }
  const refusal = {
    'aria-disabled': 'true' as const,
    'data-disabled-in-focus': '',
    onKeydownCapture: refuseKey,
    ...(kind === 'field' ? { readonly: true } : { onClickCapture: refuse, onPointerdownCapture: refuse }),
  }

  return computed(() => {
    if (!isDisabled()) return { ...focus, disabled: undefined }
    return keepsFocus.value ? { ...focus, ...refusal, disabled: undefined } : { ...focus, disabled: true }
  })
}
