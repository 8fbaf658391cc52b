/*
 * Keeps the ids of pinned bots in stored JSON, and tests, toggles and sorts by them. The first
 * call builds the state in a detached scope, so it outlives the component that asked.
 */
import { effectScope } from 'vue'
import { readTexts, useStoredJson } from '@/utils/stored-json'

let shared: ReturnType<typeof createPinnedBots> | undefined

/** The bots that the user has pinned on this device. One state for the whole page. */
export const usePinnedBots = () => (shared ??= effectScope(true).run(createPinnedBots)!)

function createPinnedBots() {
  const pinnedBotIds = useStoredJson('pinned-bot-ids', readTexts)
  const isPinned = (botId: string) => pinnedBotIds.value.includes(botId)

  return {
    pinnedBotIds,
    isPinned,
    togglePin(botId: string) {
      pinnedBotIds.value = isPinned(botId)
        ? pinnedBotIds.value.filter((id) => id !== botId)
        : [...pinnedBotIds.value, botId]
    },
    // Each group keeps its given order: with b pinned, a, b, c becomes b, a, c.
    sortBots: <Bot extends { id?: string }>(bots: readonly Bot[]): Bot[] => [
      ...bots.filter(({ id = '' }) => isPinned(id)),
      ...bots.filter(({ id = '' }) => !isPinned(id)),
    ],
  }
}
