import { toastApiError } from '@/lib/api-error-toast'

export type DialogMutationOptions<Result> = {
  /** Closes the dialog. Not called when the write fails, so that the dialog stays open with all that was entered. */
  onSuccess?: (result: Result) => unknown
  fallbackMessage: string
  /** Shows the failure at the field that it names. Returns false when it names none. */
  showAtField?: (failure: unknown) => boolean
}

/**
 * Runs a write from a dialog, and shows a failure at its field or in a toast. Never rejects: resolves to whether it
 * succeeded.
 */
export function useDialogMutation() {
  async function run<Result>(
    mutation: () => Result | Promise<Result>,
    { onSuccess, fallbackMessage, showAtField }: DialogMutationOptions<Result>,
  ): Promise<boolean> {
    try {
      const result = await mutation()
      await onSuccess?.(result)
      return true
    } catch (error) {
      if (!showAtField?.(error)) toastApiError(error, fallbackMessage)
      return false
    }
  }
  return { run }
}
