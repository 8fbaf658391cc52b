import { toastApiError } from '@/lib/api-error-toast'

export type DialogMutationOptions<Result> = {
  /** Closes the dialog. Not called when the write fails, so that the dialog stays open with all that was entered. */
  onSuccess?: (result: Result) => unknown
  fallbackMessage: string
}

/** Runs a write from a dialog, and shows a failure in a toast. Never rejects: resolves to whether it succeeded. */
export function useDialogMutation() {
  async function run<Result>(
    mutation: () => Result | Promise<Result>,
    { onSuccess, fallbackMessage }: DialogMutationOptions<Result>,
  ): Promise<boolean> {
    try {
      const result = await mutation()
      await onSuccess?.(result)
      return true
    } catch (error) {
      toastApiError(error, fallbackMessage)
      return false
    }
  }
  return { run }
}
