import { useDocumentVisibility, useIntervalFn } from '@vueuse/core'
import { computed, getCurrentScope, type MaybeRefOrGetter, onScopeDispose, ref, toValue, watch } from 'vue'
import { useIsShown } from './kept-alive'

export type VisiblePollOptions = {
  enabled?: MaybeRefOrGetter<boolean>
  /** Polls as soon as it is set up or enabled, not one interval later. */
  immediate?: boolean
  /** Polls as soon as the user comes back to the page. */
  immediateOnResume?: boolean
}

/** Calls `poll` at intervals, but only while the user can see the page, and never twice at once. */
export function useVisiblePoll(
  poll: () => unknown,
  intervalMs: number,
  { enabled = true, immediate = false, immediateOnResume = true }: VisiblePollOptions = {},
) {
  const visibility = useDocumentVisibility()
  const isShown = useIsShown()
  const isPaused = ref(false)
  const isForeground = computed(() => visibility.value === 'visible' && isShown.value)
  const isEnabled = computed(() => toValue(enabled))
  const shouldPoll = computed(() => !isPaused.value && isForeground.value && isEnabled.value)
  let isDisposed = false
  let running: Promise<void> | undefined

  /** Polls now, or joins the poll that is under way. */
  function trigger(): Promise<void> {
    if (isDisposed) return Promise.resolve()
    running ??= call().finally(() => {
      running = undefined
    })
    return running
  }
  const call = async () => void (await poll())
  const pollQuietly = () => void trigger().catch(() => {})

  const timer = useIntervalFn(() => shouldPoll.value && pollQuietly(), intervalMs, {
    immediate: shouldPoll.value,
  })
  if (immediate && shouldPoll.value) pollQuietly()

  watch(
    [shouldPoll, isForeground, isEnabled],
    ([polls, foreground, allowed], [polled, wasForeground, wasAllowed]) => {
      if (!polls) return timer.pause()
      if (!polled) timer.resume()
      if (foreground && !wasForeground && immediateOnResume) pollQuietly()
      else if (allowed && !wasAllowed && immediate) pollQuietly()
    },
    { flush: 'sync' },
  )

  if (getCurrentScope()) {
    onScopeDispose(() => {
      isDisposed = true
      timer.pause()
    })
  }

  return {
    isActive: timer.isActive,
    pause() {
      isPaused.value = true
    },
    resume() {
      if (!isDisposed) isPaused.value = false
    },
    trigger,
  }
}
