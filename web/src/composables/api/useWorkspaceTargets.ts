/** The places where a bot can work: its own workspace, and the computers that it was given. */
import { getBotsByBotIdWorkspaceTargets } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'
import { asText } from '@/utils/records'

export const workspaceTargetsQueryKey = (botId: string) => ['bot-workspace-targets', botId]

export const useWorkspaceTargetsQuery = (
  botId: MaybeRefOrGetter<string>,
  enabled: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId) }
    return {
      key: workspaceTargetsQueryKey(path.bot_id),
      enabled: path.bot_id !== '' && toValue(enabled),
      // No event tells when a computer connects or disconnects.
      staleTime: 0,
      async query({ signal }) {
        const { data } = await getBotsByBotIdWorkspaceTargets({ path, signal, throwOnError: true })
        return (data.targets ?? []).filter(({ target_id, kind }) => asText(target_id) && asText(kind))
      },
    }
  })
