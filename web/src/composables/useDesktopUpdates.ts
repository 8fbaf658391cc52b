import { inject, onScopeDispose, shallowReadonly, shallowRef } from 'vue'
import type { DesktopUpdatesBridge } from '@shared/bridge'
import { DesktopUpdatesKey } from '@/lib/desktop-shell'
import { createGeneration } from '@/utils/generation'

type DesktopUpdateState = Awaited<ReturnType<DesktopUpdatesBridge['getState']>>

/** What the shell last reported of its updates. The web edition has neither a bridge nor a state. */
export function useDesktopUpdates() {
  const bridge = inject(DesktopUpdatesKey, undefined)
  const state = shallowRef<DesktopUpdateState>()

  if (bridge) {
    // An event is newer than the answer to the first request.
    const reports = createGeneration()
    const isNewest = reports.begin()
    const unsubscribe = bridge.onStateChanged((next) => {
      reports.advance()
      state.value = next
    })
    bridge.getState().then(
      (first) => {
        if (isNewest()) state.value = first
      },
      (error: unknown) => console.warn('Failed to read desktop update state', error),
    )
    onScopeDispose(() => {
      reports.advance()
      unsubscribe()
    })
  }

  return { bridge, state: shallowReadonly(state) }
}
