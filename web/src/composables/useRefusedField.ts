import { onScopeDispose, shallowRef } from 'vue'
import { resolveFieldRefusal } from '@/lib/api-error-text'
import { isSameJson } from '@/utils/records'
import { useIsShown } from './kept-alive'

/** Shows a refusal by the server at the field that it names, until the field's value changes. */
export function useRefusedField(valueOf: (field: string) => unknown) {
  const refused = shallowRef<{ field: string; text: string; value: unknown }>()
  const isShown = useIsShown()
  let isClosed = false
  onScopeDispose(() => (isClosed = true))

  return {
    /** Takes a refusal of one of the labelled fields. Returns whether the user sees it there. */
    take(failure: unknown, labels: Record<string, string>): boolean {
      const refusal = resolveFieldRefusal(failure, labels)
      if (!refusal || isClosed || !isShown.value) return false
      refused.value = { ...refusal, value: valueOf(refusal.field) }
      return true
    },
    forget: () => (refused.value = undefined),
    problemOf(field: string): string {
      const { value } = refused
      return value?.field === field && isSameJson(value.value, valueOf(field)) ? value.text : ''
    },
  }
}
