/*
 * Keeps one run per toast id together with the action that started it, so a toast raised again
 * with another action shows nothing of the old run. A run goes from pending to success, which is
 * forgotten after 1500 ms, or to failure, which stays until the next run or until the action goes.
 */
import { onScopeDispose, reactive, watch } from 'vue'
import type { ToastRecord, ToastTextAction } from './store'

type Phase = 'pending' | 'success' | 'failure'
const FEEDBACK_MS = 1500

/** Runs the text actions of toasts and remembers how each ended, for as long as its toast keeps that action. */
export function useTextActions(toasts: readonly ToastRecord[]) {
  const runs = reactive(new Map<string, { action: ToastTextAction; phase: Phase }>())
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  let isMounted = true

  const isCurrent = (id: string, action: ToastTextAction) =>
    toasts.some((toast) => toast.id === id && toast.textAction === action)

  function forget(id: string) {
    clearTimeout(timers.get(id))
    timers.delete(id)
    runs.delete(id)
  }

  function phaseOf(toast: ToastRecord): Phase | undefined {
    const run = runs.get(toast.id)
    return run && run.action === toast.textAction ? run.phase : undefined
  }

  async function run(toast: ToastRecord) {
    const action = toast.textAction
    if (!action || phaseOf(toast) === 'pending') return
    // Also stops the timer of an earlier success, which would otherwise wipe this new run midway.
    forget(toast.id)
    runs.set(toast.id, { action, phase: 'pending' })

    let succeeded = false
    try {
      succeeded = await action.onClick()
    } catch {
      // The failure label tells the user.
    }
    // The toast may have gone or changed its action during the wait; a late answer must not be
    // recorded then.
    if (!isMounted || !isCurrent(toast.id, action)) return
    runs.set(toast.id, { action, phase: succeeded ? 'success' : 'failure' })
    if (succeeded)
      timers.set(
        toast.id,
        setTimeout(() => forget(toast.id), FEEDBACK_MS),
      )
  }

  watch(
    () => toasts.map((toast) => toast.textAction),
    () => {
      for (const [id, { action }] of runs) if (!isCurrent(id, action)) forget(id)
    },
  )
  onScopeDispose(() => {
    isMounted = false
    for (const id of runs.keys()) forget(id)
  })

  return { run, phaseOf }
}
