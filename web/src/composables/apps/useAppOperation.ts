import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { type AppOperation, type AppOperationInput, useAppOperationsStore } from '@/store/app-operations'
import { nextViewerId, useOperationView } from './useOperationView'

/** What `app-progress-dialog` draws of an operation. */
export const appProgressProps = (operation: AppOperation | undefined) => ({
  name: operation?.name ?? '',
  action: operation?.action,
  steps: operation?.steps ?? [],
  lines: operation?.lines ?? [],
  status: operation?.status ?? 'running',
  result: operation?.result,
  error: operation?.error,
  errorDetails: operation?.errorDetails,
})

/** For a view that starts app operations on a bot and shows them in one progress dialog. */
export function useAppOperation(botId: MaybeRefOrGetter<string>, viewerName = 'apps') {
  const store = useAppOperationsStore()
  const { show, showStarted, ...view } = useOperationView<AppOperation>(store, {
    viewerId: nextViewerId(viewerName),
    busyKey: 'apps.busy',
  })
  const operationOf = (registryId?: string, appId?: string) => store.get(toValue(botId), registryId, appId)

  return {
    ...view,
    running: computed(() => store.runningFor(toValue(botId)) !== undefined),
    /** False for an app that another window or device is changing. */
    ownsStream: (registryId?: string, appId?: string) => operationOf(registryId, appId)?.status === 'running',
    start: (input: Omit<AppOperationInput, 'botId'>) =>
      showStarted(store.start({ ...input, botId: toValue(botId) })),
    viewProgress: (registryId?: string, appId?: string) => show(operationOf(registryId, appId)),
  }
}
