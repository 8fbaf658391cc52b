import type { WorkspaceDependency } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { type DependencyOperation, useDependencyOperationsStore } from '@/store/dependency-operations'
import type { DependencyAction } from '@/utils/workspace-dependency'
import type { DependencyRequestOptions } from '../api/useWorkspaceDependencyStream'
import { nextViewerId, useOperationView } from './useOperationView'

/** For a view that starts tool operations on a bot and shows them in one progress dialog. */
export function useDependencyOperation(botId: MaybeRefOrGetter<string>) {
  const store = useDependencyOperationsStore()
  const { show, showStarted, ...view } = useOperationView<DependencyOperation>(store, {
    viewerId: nextViewerId('bot-dependencies'),
    busyKey: 'bots.dependencies.busy',
  })

  return {
    ...view,
    running: computed(() => store.runningFor(toValue(botId)) !== undefined),
    ownsStream: (depId?: string) => store.get(toValue(botId), depId)?.status === 'running',
    start: (item: WorkspaceDependency, action: DependencyAction, options: DependencyRequestOptions = {}) =>
      showStarted(store.start({ ...options, botId: toValue(botId), item, action })),
    viewProgress: (item: WorkspaceDependency) => show(store.get(toValue(botId), item.id)),
  }
}
