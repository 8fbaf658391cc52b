/** The record of what each reply of a session was given to read. */
import { getBotsByBotIdSessionsBySessionIdContextLifecycle } from '@tavro/sdk'
import { computed, ref, type Ref, watch } from 'vue'
import { useQuery } from '@/lib/query'
import { useChatViewTarget } from '../../useChatViewContext'

const PAGE_LIMIT = 50
const MAX_LIMIT = 200

export function useContextLifecycle(open: Readonly<Ref<boolean>>) {
  const target = useChatViewTarget()
  const limit = ref(PAGE_LIMIT)
  // Runs in the same step as the change of session. With a later flush, the new session could
  // first be asked for with the raised limit of the one before.
  watch(
    () => target.value.sessionId,
    () => {
      limit.value = PAGE_LIMIT
    },
    { flush: 'sync' },
  )

  const { data, status, error } = useQuery(() => {
    const path = { bot_id: target.value.botId, session_id: target.value.sessionId ?? '' }
    const query = { limit: limit.value }
    return {
      key: ['context-lifecycle', path.bot_id, path.session_id, query.limit],
      enabled: open.value && !!path.bot_id && !!path.session_id,
      gcTime: 60_000,
      refetchOnWindowFocus: false,
      query: async ({ signal }) =>
        (await getBotsByBotIdSessionsBySessionIdContextLifecycle({ path, query, signal, throwOnError: true }))
          .data,
    }
  })

  // The two flags differ on purpose: at the highest limit, or when only legacy history may exist,
  // there is more to tell of but nothing more to load.
  return {
    data,
    status,
    error,
    hasOlder: computed(() => !!(data.value?.has_more || data.value?.legacy_history_may_exist)),
    canLoadOlder: computed(() => !!data.value?.has_more && limit.value < MAX_LIMIT),
    maxLimit: MAX_LIMIT,
    // Goes from 50 to 200 in one step. The limit is part of the query key, so this reads the whole
    // longer list under a new key instead of adding a page.
    loadOlder() {
      limit.value = MAX_LIMIT
    },
  }
}
