/** The user's own computers, and which bots may work on them. */
import { useQueryCache } from '@pinia/colada'
import {
  deleteBotsByBotIdWorkspaceTargetsByTargetId,
  deleteUsersMeRuntimesById,
  getUsersMeComputerAccess,
  getUsersMeRuntimes,
  putBotsByBotIdWorkspaceTargetsRemotesByRuntimeId,
  type RemoteRuntime,
} from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { workspaceTargetsQueryKey } from '@/composables/api/useWorkspaceTargets'
import { useQuery } from '@/lib/query'
import { asText } from '@/utils/records'

export const COMPUTER_ACCESS_GRANTS_KEY = ['computer-access-grants']
export const ACCOUNT_RUNTIMES_KEY = ['remote-runtimes']

/** A computer that was enrolled by command has no name of its own. */
export const computerName = ({ name, hostname, id }: RemoteRuntime) => name || hostname || id

export function useComputerAccessGrants() {
  const { data, isPending, error, refetch } = useQuery({
    key: COMPUTER_ACCESS_GRANTS_KEY,
    refetchOnWindowFocus: 'always',
    query: async ({ signal }) => (await getUsersMeComputerAccess({ signal, throwOnError: true })).data,
  })
  const grants = computed(() =>
    (data.value?.grants ?? []).filter((grant) =>
      [grant.target_id, grant.bot_id, grant.runtime_id].every(asText),
    ),
  )
  return { grants, isPending, error, refetch }
}

export function useAccountRuntimes(enabled: MaybeRefOrGetter<boolean> = true) {
  const { data, isPending, isLoading, error, refetch } = useQuery({
    key: ACCOUNT_RUNTIMES_KEY,
    enabled: () => toValue(enabled),
    // Each list that opens reads again which computers are online.
    staleTime: 0,
    query: async ({ signal }) => (await getUsersMeRuntimes({ signal, throwOnError: true })).data,
  })
  return { runtimes: data, isPending, isLoading, error, refetch }
}

export function useComputerAccessActions() {
  const cache = useQueryCache()

  /** Completes when the lists have been read again. A failed read is the error of its own query. */
  const refreshLists = (botId: string) =>
    Promise.allSettled(
      [COMPUTER_ACCESS_GRANTS_KEY, workspaceTargetsQueryKey(botId)].map((key) =>
        cache.invalidateQueries({ key }),
      ),
    )

  async function grantAccess({ botId, runtimeId }: { botId: string; runtimeId: string }) {
    const path = { bot_id: botId, runtime_id: runtimeId }
    try {
      return (await putBotsByBotIdWorkspaceTargetsRemotesByRuntimeId({ path, throwOnError: true })).data
    } finally {
      await refreshLists(botId)
    }
  }

  async function revokeAccess({ botId, targetId }: { botId: string; targetId: string }) {
    const path = { bot_id: botId, target_id: targetId }
    try {
      await deleteBotsByBotIdWorkspaceTargetsByTargetId({ path, throwOnError: true })
    } finally {
      await refreshLists(botId)
    }
  }

  /** Revokes the computer's key, and with it every bot's access. */
  async function removeComputer(id: string) {
    try {
      await deleteUsersMeRuntimesById({ path: { id }, throwOnError: true })
    } finally {
      const everyBotsTargets = workspaceTargetsQueryKey('').slice(0, 1)
      const keys = [ACCOUNT_RUNTIMES_KEY, COMPUTER_ACCESS_GRANTS_KEY, everyBotsTargets]
      await Promise.allSettled(keys.map((key) => cache.invalidateQueries({ key })))
    }
  }

  return { grantAccess, revokeAccess, removeComputer }
}
