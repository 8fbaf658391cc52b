import { computed, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'

export type OutsideChanges = ReturnType<typeof useOutsideChanges>

/** What the chat knows about changes of one file: the bot's tool calls, and operations of the files panel. */
export function useOutsideChanges(botId: () => string, path: () => string) {
  const chat = useChatStore()
  const isCurrentBot = () => botId() === chat.currentBotId

  return {
    /** The latest tool call that named the file. */
    lastEvent: computed(() => (isCurrentBot() ? chat.fsEventForPath(path()) : undefined)),
    /** Calls the listener when the file may have changed. After a shell command that holds for every file. */
    onChange(listener: () => unknown) {
      watch(
        () => chat.fsChangedAt,
        () => {
          if (isCurrentBot() && chat.affectsPath(path())) listener()
        },
      )
    },
  }
}
