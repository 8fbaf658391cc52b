import { toast } from '@tavro/ui'
import { onBeforeUnmount, onDeactivated, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import type { StartOperationResult, StreamOperation } from '@/store/stream-operation-kernel'

interface OperationStore {
  view: (key: string, viewerId: string) => void
  unview: (key: string, viewerId: string) => void
  retry: (key: string) => boolean
}

let viewerSequence = 0

export function nextViewerId(viewerName: string): string {
  viewerSequence += 1
  return `${viewerName}:${viewerSequence}`
}

/** Binds one progress dialog to an operation store. While the dialog is open, the store shows no toast. */
export function useOperationView<Operation extends StreamOperation>(
  store: OperationStore,
  { viewerId, busyKey }: { viewerId: string; busyKey: string },
) {
  const { t } = useI18n()
  /** Stays set after the dialog has closed, so that the dialog keeps its content while it fades. */
  const active = shallowRef<Operation>()
  const progressOpen = ref(false)

  function hide() {
    if (!progressOpen.value) return
    progressOpen.value = false
    if (active.value) store.unview(active.value.key, viewerId)
  }

  function show(operation: Operation | undefined) {
    if (!operation) return
    if (active.value?.key !== operation.key) hide()
    active.value = operation
    progressOpen.value = true
    store.view(operation.key, viewerId)
  }

  /** Returns whether the dialog opened. */
  function showStarted({ kind, operation }: StartOperationResult<Operation>): boolean {
    if (kind === 'busy') toast.error(t(busyKey))
    if (kind !== 'started' && kind !== 'running') return false
    show(operation)
    return true
  }

  onDeactivated(hide)
  onBeforeUnmount(hide)

  return {
    active,
    progressOpen,
    show,
    showStarted,
    retry: () => active.value !== undefined && store.retry(active.value.key),
    setProgressOpen: (open: boolean) => (open ? show(active.value) : hide()),
  }
}
