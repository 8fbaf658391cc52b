import { useQueryCache } from '@pinia/colada'
import { getBotsQueryKey } from '@tavro/sdk'
import { useIntervalFn } from '@vueuse/core'
import { type MaybeRefOrGetter, toValue, watch } from 'vue'
import { isPendingBot } from '@/store/chat-list.normalize'
import type { BotRecord } from '@/store/chat/types'

/** Reloads the list while a bot is being created or deleted, since no event reports the end of that. */
export function usePendingBotsRefresh(bots: MaybeRefOrGetter<readonly BotRecord[]>) {
  const queries = useQueryCache()
  const { pause, resume } = useIntervalFn(
    () => void queries.invalidateQueries({ key: getBotsQueryKey() }),
    2000,
    { immediate: false },
  )
  watch(
    () => toValue(bots).some(isPendingBot),
    (isPending) => (isPending ? resume() : pause()),
    { immediate: true },
  )
}
