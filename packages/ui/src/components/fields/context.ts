import { FieldContextKey } from 'vee-validate'
import { computed, inject, toValue, type ComputedRef, type InjectionKey, type Ref } from 'vue'

export interface FieldContext {
  id: string
  descriptionId: string
  errorId: string
  /** Set by a description part of the caller's own. */
  hasDescription: Ref<boolean>
  hasError: Ref<boolean>
  invalid: ComputedRef<boolean>
  describedBy: ComputedRef<string | undefined>
}

/** Connects the parts of a `Field`. */
export const FIELD_INJECTION_KEY: InjectionKey<FieldContext> = Symbol('field')

/** Carries the id of the form item around a control; any component that lays out form items may provide it. */
export const FORM_ITEM_INJECTION_KEY: InjectionKey<string> = Symbol('form-item')

/** The state of the enclosing `FormField`, and the ids that tie control, help and message together. */
export function useFormField() {
  const field = inject(FieldContextKey, undefined)
  if (!field) throw new Error('useFormField should be used within <FormField>')
  const id = inject(FORM_ITEM_INJECTION_KEY, '')

  return {
    id,
    name: toValue(field.name),
    formItemId: `${id}-form-item`,
    formDescriptionId: `${id}-form-item-description`,
    formMessageId: `${id}-form-item-message`,
    valid: computed(() => field.meta.valid),
    isDirty: computed(() => field.meta.dirty),
    isTouched: computed(() => field.meta.touched),
    error: computed(() => field.errorMessage.value),
  }
}
