import { defineStore } from 'pinia'
import { onScopeDispose, shallowReactive, shallowRef } from 'vue'
import { fetchWorkdirs } from '@/composables/api/useWorkdirs'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { useStoredValue } from '@/utils/stored-value'
import { parseJson, stringRecord, trimmedText } from '@/utils/records'
import { createGeneration } from '@/utils/generation'
import type { Workdir } from './chat/types'

type WorkingFolders = Readonly<Record<string, string>>

function readWorkingFolders(stored: string | null): WorkingFolders {
  return stringRecord(parseJson(stored)) ?? {}
}

/** The working folders of each bot, and the one in which its new chats start on this device. */
export const useWorkdirsStore = defineStore('workdirs', () => {
  /** Replaced as a whole by every load. */
  const workdirsByBot = shallowRef<ReadonlyMap<string, readonly Workdir[]>>(new Map())
  const loadedBots = new Set<string>()
  const failures = shallowReactive(new Map<string, unknown>())
  const pendingLoads = new Map<string, Promise<void>>()
  const signIn = createGeneration()
  const workingFolders = useStoredValue<WorkingFolders>('workspace-working-workdir', {
    read: readWorkingFolders,
    write: JSON.stringify,
  })

  const workdirsFor = (botId?: string | null) => workdirsByBot.value.get(trimmedText(botId)) ?? []

  const workdirById = (botId?: string | null, workdirId?: string | null) =>
    workdirsFor(botId).find(({ id }) => id === trimmedText(workdirId))

  async function load(botId: string) {
    const isCurrent = signIn.begin()
    const workdirs = await fetchWorkdirs(botId).catch((failure: unknown) => {
      if (isCurrent()) failures.set(botId, failure)
      throw failure
    })
    if (!isCurrent()) return
    workdirsByBot.value = new Map(workdirsByBot.value).set(botId, workdirs)
    loadedBots.add(botId)
  }

  function ensureWorkdirs(bot?: string | null): Promise<void> {
    const botId = trimmedText(bot)
    if (!botId || loadedBots.has(botId)) return Promise.resolve()
    const pending = pendingLoads.get(botId)
    if (pending) return pending
    const own = load(botId).finally(() => {
      if (pendingLoads.get(botId) === own) pendingLoads.delete(botId)
    })
    pendingLoads.set(botId, own)
    return own
  }

  /** Reads a bot's folders after a change. What is still on its way may have been read before it. */
  async function refreshWorkdirs(bot?: string | null) {
    const botId = trimmedText(bot)
    const isCurrent = signIn.begin()
    await pendingLoads.get(botId)?.catch(() => {})
    if (!isCurrent()) return
    loadedBots.delete(botId)
    await ensureWorkdirs(botId)
  }

  function workingWorkdirFor(botId?: string | null): Workdir | undefined {
    const workdir = workdirById(botId, workingFolders.value[trimmedText(botId)])
    return workdir?.archived ? undefined : workdir
  }

  onScopeDispose(
    onAuthSessionCleared(() => {
      signIn.advance()
      workdirsByBot.value = new Map()
      loadedBots.clear()
      failures.clear()
      pendingLoads.clear()
    }),
  )

  return {
    workdirsByBot,
    workdirsFor,
    workdirById,
    /** Why a bot's folders are unknown; nothing once they have been read. */
    loadFailureFor: (botId: string) => (workdirsByBot.value.has(botId) ? undefined : failures.get(botId)),
    ensureWorkdirs,
    refreshWorkdirs,
    workingWorkdirFor,
    setWorkingWorkdir(bot?: string | null, workdirId?: string | null) {
      const botId = trimmedText(bot)
      if (!botId) return
      const { [botId]: _previous, ...others } = workingFolders.value
      const id = trimmedText(workdirId)
      workingFolders.value = id ? { ...others, [botId]: id } : others
    },
    /** The folder for a new chat; an external agent can't work on another computer. */
    sessionWorkdirIdFor(botId?: string | null, { externalAgent = false } = {}): string {
      const workdir = workingWorkdirFor(botId)
      return workdir && !(externalAgent && workdir.target_kind === 'remote') ? workdir.id : ''
    },
  }
})
