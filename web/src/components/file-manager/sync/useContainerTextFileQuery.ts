/** One copy of each open text file and one poll of its metadata, however many viewers show the file. */
import { type QueryCache, useQueryCache } from '@pinia/colada'
import { computed, type MaybeRefOrGetter, type ShallowRef, shallowRef, toValue, watch } from 'vue'
import { createWorkspaceFilesApi, isContainerFileNotFound } from '@/composables/api/workspace-files-api'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { useQuery } from '@/lib/query'
import { utf8ByteLength } from '@/utils/format-bytes'
import { createGeneration, type Generation } from '@/utils/generation'
import { type ContainerFileStatTracker, createContainerFileStatTracker } from './stat-tracker'

export type ContainerTextSnapshot = { content: string; revision: string; size: number }

interface ContainerFileWatch {
  tracker: ContainerFileStatTracker
  consumers: number
  polling: boolean
  lastPollAt: number
  /** Until then no poll reads the text again, or a large log that grows would take all of the line and the computer. */
  restsUntil: number
  /** Advances with each save of this client, which outdates the polls and reads that overlap it. */
  syncEpoch: Generation
  pollError: ShallowRef<unknown>
}

export interface ContainerTextFileOptions {
  visible?: MaybeRefOrGetter<boolean>
  enabled?: MaybeRefOrGetter<boolean>
}

const POLL_INTERVAL_MS = 2000
const MIN_POLL_SPACING = 0.75
/** How much longer than a read took the polls rest after it. */
const REST_AFTER_READ = 5
const KEEP_UNUSED_MS = 60_000

const sharedWatches = new Map<string, ContainerFileWatch>()
const sharedWatchKey = (botId: string, path: string) => `${botId}\0${path}`

export const containerTextFileQueryKey = (botId: string, path: string) => ['container-fs-text', botId, path]

function holdWatch(key: string) {
  const shared = sharedWatches.get(key) ?? {
    tracker: createContainerFileStatTracker(),
    consumers: 0,
    polling: false,
    lastPollAt: -Infinity,
    restsUntil: -Infinity,
    syncEpoch: createGeneration(),
    pollError: shallowRef(),
  }
  sharedWatches.set(key, shared)
  shared.consumers += 1
  return shared
}

function releaseWatch(key: string, shared: ContainerFileWatch) {
  shared.consumers -= 1
  if (shared.consumers === 0) sharedWatches.delete(key)
}

/** Called after a save: every viewer gets the saved text, and no poll takes it for a change from outside. */
export function syncContainerTextFileCache(
  queryCache: QueryCache,
  botId: string,
  path: string,
  snapshot: ContainerTextSnapshot,
) {
  if (!botId || !path) return
  const shared = sharedWatches.get(sharedWatchKey(botId, path))
  if (shared) {
    shared.syncEpoch.advance()
    shared.tracker.recordSync(snapshot.size, Date.now(), true)
    shared.pollError.value = undefined
  }
  queryCache.setQueryData(containerTextFileQueryKey(botId, path), snapshot)
}

async function readSnapshot(queryCache: QueryCache, botId: string, path: string, signal: AbortSignal) {
  const shared = sharedWatches.get(sharedWatchKey(botId, path))
  const isCurrent = shared?.syncEpoch.begin() ?? (() => true)
  const startedAt = performance.now()
  const savedMeanwhile = () =>
    isCurrent()
      ? undefined
      : queryCache.getQueryData<ContainerTextSnapshot>(containerTextFileQueryKey(botId, path))
  try {
    const { content = '', revision = '', size } = await createWorkspaceFilesApi(botId).read(path, signal)
    const now = performance.now()
    if (shared) shared.restsUntil = now + REST_AFTER_READ * (now - startedAt)
    const saved = savedMeanwhile()
    if (saved) return saved
    const snapshot = { content, revision, size: size ?? utf8ByteLength(content) }
    shared?.tracker.recordSync(snapshot.size)
    return snapshot
  } finally {
    if (shared && !signal.aborted) shared.pollError.value = undefined
  }
}

export function useContainerTextFileQuery(
  botId: MaybeRefOrGetter<string>,
  path: MaybeRefOrGetter<string>,
  { visible = true, enabled = true }: ContainerTextFileOptions = {},
) {
  const queryCache = useQueryCache()
  const watchKey = computed(() =>
    toValue(botId) && toValue(path) ? sharedWatchKey(toValue(botId), toValue(path)) : '',
  )
  const isActive = computed(() => watchKey.value !== '' && toValue(enabled) && toValue(visible))
  const held = shallowRef<ContainerFileWatch>()
  let runningPoll: AbortController | undefined

  watch(
    watchKey,
    (key, _former, onCleanup) => {
      const shared = key ? holdWatch(key) : undefined
      held.value = shared
      onCleanup(() => {
        runningPoll?.abort()
        if (shared) releaseWatch(key, shared)
      })
    },
    { immediate: true, flush: 'sync' },
  )
  watch(isActive, (active) => {
    if (!active) runningPoll?.abort()
  })

  const query = useQuery(() => {
    const [bot, file] = [toValue(botId), toValue(path)]
    return {
      key: containerTextFileQueryKey(bot, file),
      query: ({ signal }) => readSnapshot(queryCache, bot, file, signal),
      enabled: isActive.value,
      staleTime: Infinity,
      gcTime: KEEP_UNUSED_MS,
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
    }
  })

  async function readIfChanged(shared: ContainerFileWatch, signal: AbortSignal) {
    const { tracker, syncEpoch, pollError } = shared
    const isCurrent = syncEpoch.begin()
    try {
      const stat = await createWorkspaceFilesApi(toValue(botId)).stat(toValue(path), signal)
      if (signal.aborted) return
      pollError.value = undefined
      if (!isCurrent() || performance.now() < shared.restsUntil) return
      const decision = tracker.observe(stat)
      // A failed read is repeated even when the file is unchanged, or its error would stay for good.
      if (decision === 'skip' && !query.error.value) return
      const { status } = await query.refetch()
      if (decision === 'read-and-lock' && status === 'success' && !signal.aborted && isCurrent())
        tracker.lock(stat)
    } catch (error) {
      if (signal.aborted) return
      const isGone = isContainerFileNotFound(error)
      pollError.value = isGone ? undefined : error
      if (!isGone) return
      tracker.reset()
      // One failed read tells every viewer that the file is gone.
      if (!isContainerFileNotFound(query.error.value)) await query.refetch()
    }
  }

  async function poll() {
    const shared = held.value
    if (!shared || shared.polling || query.isPending.value || query.isLoading.value) return
    if (performance.now() - shared.lastPollAt < POLL_INTERVAL_MS * MIN_POLL_SPACING) return
    shared.polling = true
    shared.lastPollAt = performance.now()
    runningPoll = new AbortController()
    await readIfChanged(shared, runningPoll.signal)
    shared.polling = false
  }
  useVisiblePoll(poll, POLL_INTERVAL_MS, { enabled: isActive, immediate: true })

  const { data, error, isPending, isLoading, refetch, refresh } = query
  const pollError = computed(() => held.value?.pollError.value)
  return { data, error, isPending, isLoading, refetch, refresh, pollError }
}
