import { onDeactivated, ref, watch } from 'vue'
import { currentTeamId } from '@/lib/api-client'

/** The open flag of a dialog that acts on the current team. It closes before it could act on another one. */
export function useTeamDialog() {
  const isOpen = ref(false)
  function close() {
    isOpen.value = false
  }
  watch(currentTeamId, close, { flush: 'sync' })
  // The settings keep a page alive after it is left, and its dialog would stay on top of the next one.
  onDeactivated(close)
  return isOpen
}
