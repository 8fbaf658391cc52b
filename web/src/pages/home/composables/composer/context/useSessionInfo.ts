/** How full a session's context is. */
import { type QueryCache, useQueryCache } from '@pinia/colada'
import { getBotsByBotIdSessionsBySessionIdStatus } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed, type MaybeRefOrGetter, proxyRefs, toRef, toValue, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'
import { useChatStore } from '@/store/chat-list'
import { useChatViewTarget } from '../../useChatViewContext'
import { resolveSessionContextView } from './context-composition'

/** The server counts a run's tokens a moment after the run has ended. */
const FOLLOW_UP_MS = 1500

const watchedCaches = new WeakSet<QueryCache>()

function refreshContextOf(cache: QueryCache, sessionId: string) {
  for (const head of ['session-status', 'context-lifecycle']) {
    // A failed read is the error of its own query.
    cache.invalidateQueries({ key: [head], predicate: ({ key }) => key[2] === sessionId }).catch(() => {})
  }
}

/** Reads a session's context again when its run ends, even if no pane shows it: the watcher outlives its caller. */
export function installTurnEndInvalidation(
  streamingIds: MaybeRefOrGetter<readonly string[]>,
  cache: QueryCache,
) {
  if (watchedCaches.has(cache)) return
  watchedCaches.add(cache)
  // After the caller's setup: a watcher made during it would keep that component in memory for good.
  queueMicrotask(() =>
    watch(
      () => toValue(streamingIds),
      (streaming, before) => {
        for (const id of before.filter((each) => !streaming.includes(each))) {
          refreshContextOf(cache, id)
          setTimeout(() => refreshContextOf(cache, id), FOLLOW_UP_MS)
        }
      },
    ),
  )
}

export interface SessionInfoOptions {
  botId?: MaybeRefOrGetter<string>
  sessionId?: MaybeRefOrGetter<string>
  visible?: MaybeRefOrGetter<boolean>
  /** The model in the composer, whose window may differ from that of the last run. */
  overrideModelId?: MaybeRefOrGetter<string | undefined>
  fallbackContextWindow?: MaybeRefOrGetter<number | undefined>
}

export function useSessionInfo(options: SessionInfoOptions = {}) {
  const { t } = useI18n()
  const chat = useChatStore()
  const cache = useQueryCache()
  const target = useChatViewTarget()
  installTurnEndInvalidation(toRef(chat, 'streamingSessionIds'), cache)

  const botId = computed(() => toValue(options.botId) ?? target.value.botId)
  const sessionId = computed(() => toValue(options.sessionId) ?? target.value.sessionId ?? '')

  const { data, error } = useQuery(() => {
    const path = { bot_id: botId.value, session_id: sessionId.value }
    const modelId = toValue(options.overrideModelId) ?? ''
    return {
      key: ['session-status', path.bot_id, path.session_id, modelId],
      enabled: !!path.bot_id && !!path.session_id && toValue(options.visible ?? true),
      refetchOnWindowFocus: false,
      async query({ signal }) {
        const query = { model_id: modelId || undefined }
        const answer = await getBotsByBotIdSessionsBySessionIdStatus({
          path,
          query,
          signal,
          throwOnError: true,
        })
        return { sessionId: path.session_id, usage: answer.data.context_usage }
      },
    }
  })
  /** Keeps the last numbers of this session while those for another model are on their way. */
  const status = computed<typeof data.value>(
    (before) => data.value ?? (before?.sessionId === sessionId.value && !error.value ? before : undefined),
  )
  const view = computed(() =>
    resolveSessionContextView(status.value?.usage, {
      fallbackWindow: toValue(options.fallbackContextWindow),
    }),
  )
  const contextTokens = computed(() => view.value.estimatedTokens ?? status.value?.usage?.used_tokens ?? 0)

  async function runCompaction(execute: () => Promise<unknown>) {
    const id = sessionId.value
    const release = chat.beginSessionCompaction(botId.value, id)
    if (!release) return
    try {
      await execute()
      toast.success(t('chat.compactSuccess'))
      refreshContextOf(cache, id)
    } catch (failure) {
      toastApiError(failure, t('chat.compactFailed'))
    } finally {
      release()
    }
  }

  return proxyRefs({
    sessionId,
    /** The context could not be read, which is not the same as an empty one. */
    hasFailed: computed(() => !!error.value && !status.value),
    composition: computed(() => view.value.composition),
    contextWindow: computed(() => (error.value && !status.value ? undefined : view.value.contextWindow)),
    autoCompactTokens: computed(() => view.value.autoCompactTokens),
    contextTokens,
    /** Can exceed 100. */
    contextPercent: computed(() => (contextTokens.value / (view.value.contextWindow ?? Infinity)) * 100),
    isCompacting: computed(() => chat.isSessionCompacting(botId.value, sessionId.value)),
    runCompaction,
  })
}
