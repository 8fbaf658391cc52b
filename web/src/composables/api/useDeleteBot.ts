import { useMutation, useQueryCache } from '@pinia/colada'
import { deleteBotsById, getBotsQueryKey } from '@tavro/sdk'
import { getCurrentTeamId } from '@/lib/api-client'
import { refreshQueries } from '@/lib/refresh-queries'
import { computerUsageQueryKey } from './useComputerClasses'

export function useDeleteBot(botId: string) {
  const cache = useQueryCache()
  return useMutation({
    async mutation() {
      const teamId = getCurrentTeamId()
      try {
        await deleteBotsById({ path: { id: botId }, throwOnError: true })
      } finally {
        // A deletion may have begun although its answer is a failure.
        void refreshQueries(cache, getBotsQueryKey(), ['bot'])
        if (teamId)
          void refreshQueries(cache, computerUsageQueryKey(teamId), ['billing', teamId, 'sandbox-metrics'])
      }
    },
  })
}
