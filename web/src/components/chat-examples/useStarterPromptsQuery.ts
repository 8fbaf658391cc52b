/** First messages that the server suggests for a bot. It stores no sets: the hash says what a set was made from. */
import { useQueryCache } from '@pinia/colada'
import {
  getBotsByBotIdStarterPrompts,
  postBotsByBotIdStarterPromptsRefresh,
  type StarterPrompt,
  type StarterPromptsAnswer,
} from '@tavro/sdk'
import { type MaybeRefOrGetter, ref, toValue, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useQuery } from '@/lib/query'
import { refreshQueries } from '@/lib/refresh-queries'

export type StarterPromptSet = { hash: string; items: StarterPrompt[] }

const newSetIn = ({ hash, items }: StarterPromptsAnswer): StarterPromptSet | undefined =>
  hash && items?.length ? { hash, items } : undefined

/** The set in the answer, or else the one that the page holds. */
export function resolveStarterPromptSet(held: StarterPromptSet | undefined, answer: StarterPromptsAnswer) {
  if (answer.unchanged && held) return held
  return newSetIn(answer) ?? held ?? { hash: '', items: [] }
}

export function useStarterPromptsQuery(botId: MaybeRefOrGetter<string>) {
  const { locale } = useI18n()
  const cache = useQueryCache()
  const keyOf = (id: string) => ['starter-prompts', id]
  const heldFor = (id: string) => cache.getQueryData<StarterPromptSet>(keyOf(id))

  const query = useQuery({
    key: () => keyOf(toValue(botId)),
    enabled: () => toValue(botId) !== '',
    staleTime: 0,
    gcTime: false,
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
    async query({ signal }) {
      const id = toValue(botId)
      const held = heldFor(id)
      const { data } = await getBotsByBotIdStarterPrompts({
        path: { bot_id: id },
        query: { locale: locale.value, known_hash: held?.hash || undefined },
        signal,
        throwOnError: true,
      })
      return resolveStarterPromptSet(held, data)
    },
  })

  watch(locale, () => refreshQueries(cache, keyOf(toValue(botId))))

  const refreshing = ref(false)

  /** Asks for other prompts than those on the screen, and tells whether there are any. */
  async function refresh(): Promise<boolean> {
    const id = toValue(botId)
    const key = keyOf(id)
    const entry = cache.get(key)
    refreshing.value = true
    try {
      const { data } = await postBotsByBotIdStarterPromptsRefresh({
        path: { bot_id: id },
        body: { locale: locale.value, avoid: heldFor(id)?.items.map(({ prompt }) => prompt) ?? [] },
        throwOnError: true,
      })
      const set = newSetIn(data)
      // A sign-out meanwhile has emptied the cache, and the next user must not find these prompts.
      if (!set || cache.get(key) !== entry) return false
      cache.cancelQueries({ key, exact: true })
      cache.setQueryData(key, set)
      return true
    } catch (error) {
      console.warn('[starter-prompts] asking for other prompts failed', error)
      return false
    } finally {
      refreshing.value = false
    }
  }

  return { ...query, refresh, refreshing }
}
