import { toastApiError } from '@/lib/api-error-toast'

export type DialogMutationOptions<Result> = {
  /** Closes the dialog: so it stays open, with all that was entered, when the write fails. */
  onSuccess?: (result: Result) => unknown
  fallbackMessage: string
}

/** Runs a write from a dialog. It never fails: the answer says whether it went well, and a toast why not. */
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
      toastApiError(error, fallbackMessage, { prefixFallback: true })
      return false
    }
  }
  return { run }
}
