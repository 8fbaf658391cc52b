import { useQueryCache } from '@pinia/colada'
import { getBotsQueryKey } from '@tavro/sdk'
import { nextTick, watch, watchEffect } from 'vue'
import type { ShellApi, TrayBot } from '@shared/bridge'
import { useChatStore } from '@/store/chat-list'
import { useChatSelectionStore } from '@/store/chat-selection'
import type { BotRecord } from '@/store/chat/types'
import { onTeamSwitch } from '@/store/team'
import { useUserStore } from '@/store/user'
import { firstText } from '@/utils/records'

/** Starts the chat, and keeps it in step with the current team. The tray offers the same bots. */
export function startChat(shell: ShellApi | undefined) {
  const chat = useChatStore()
  const queries = useQueryCache()
  const selection = useChatSelectionStore()
  const user = useUserStore()

  watch(
    () => selection.currentBotId,
    (botId) => botId && selection.rememberBot(user.userInfo.id, botId),
    { immediate: true },
  )
  onTeamSwitch(async (teamId) => {
    selection.clear()
    // Most query keys name no team. An answer that is only stale would show until the new team's has arrived.
    for (const entry of queries.getEntries()) {
      queries.cancel(entry)
      queries.setEntryState(entry, { status: 'pending', data: undefined, error: null })
    }
    chat.resetUserScopedState({ clearSelection: true })
    // Clearing the selection resets the chat once more, in the next tick. The new start has to come after that.
    await nextTick()
    if (teamId) void chat.initializeWithRecovery()
    // The chat reads the bots for all screens, and comes first: the message field waits for them.
    const bots = queries.get(getBotsQueryKey())
    queries.invalidateQueries({ predicate: (entry) => entry !== bots }).catch(() => {})
  })
  watchEffect(() => {
    shell?.desktop.setTrayBots(trayBots(chat.bots)).catch((error: unknown) => {
      console.warn('[tray] listing the bots failed', error)
    })
  })
}

const trayBots = (bots: readonly BotRecord[]): TrayBot[] =>
  bots
    .map((bot) => ({ id: bot.id.trim(), displayName: firstText(bot.display_name, bot.name) }))
    .filter(({ id }) => id)
    .map(({ id, displayName }) => ({ id, displayName: displayName || id }))
