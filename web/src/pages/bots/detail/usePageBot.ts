import type { BotRecord } from '@tavro/sdk'
import { computed, inject, type InjectionKey, type Ref } from 'vue'

export const pageBotKey: InjectionKey<Readonly<Ref<BotRecord | null | undefined>>> =
  Symbol('the bot of the page')

/** The page's record of a tab's bot. A hidden tab keeps its own bot while the page shows another. */
export function usePageBot(botId: string) {
  const shown = inject(pageBotKey)
  return computed<BotRecord | undefined>((former) => (shown?.value?.id === botId ? shown.value : former))
}
