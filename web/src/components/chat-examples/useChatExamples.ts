import { getBotsByBotIdContainer, getBotsByBotIdSettings } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { useComposerPrefill } from '@/composables/useComposerPrefill'
import { useQuery } from '@/lib/query'
import { useChatStore } from '@/store/chat-list'
import { BUILTIN_CHAT_EXAMPLES } from './builtin-examples'
import {
  type Capability,
  CAPABILITY_SETTINGS_TAB,
  type ChatExample,
  type ChatExampleEntry,
  localizeText,
} from './chat-example'
import {
  capabilitySnapshotFrom,
  type ExampleSelection,
  missingCapabilities,
  selectChatExamples,
} from './select-examples'

export const useChatExamplesQuery = () =>
  useQuery({ key: ['chat-examples'], query: async () => BUILTIN_CHAT_EXAMPLES, staleTime: Infinity })

export const useBotCapabilitiesQuery = (
  botId: MaybeRefOrGetter<string>,
  isShown: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery({
    key: () => ['bot-capabilities', toValue(botId)],
    enabled: () => toValue(botId) !== '' && toValue(isShown),
    staleTime: 60_000,
    async query({ signal }) {
      const request = { path: { bot_id: toValue(botId) }, signal }
      // A probe that is refused or fails proves nothing, and marks no example as unavailable.
      const [settings, container] = await Promise.allSettled([
        getBotsByBotIdSettings({ ...request, throwOnError: true }),
        getBotsByBotIdContainer(request),
      ])
      return capabilitySnapshotFrom({
        settings: settings.status === 'fulfilled' ? settings.value.data : undefined,
        container: container.status === 'fulfilled' ? container.value.data : undefined,
      })
    },
  })

/** The examples to show; undefined until the capabilities are known, as cards must not move under the pointer. */
export function useChatExampleEntries(
  botId: MaybeRefOrGetter<string>,
  options: MaybeRefOrGetter<Omit<ExampleSelection, 'capabilities'>>,
  isShown: MaybeRefOrGetter<boolean> = true,
) {
  const { data: examples } = useChatExamplesQuery()
  const { data: capabilities, status } = useBotCapabilitiesQuery(botId, isShown)
  return computed<ChatExampleEntry[] | undefined>(() => {
    if (toValue(botId) && status.value === 'pending') return undefined
    const selection = { ...toValue(options), capabilities: capabilities.value }
    return selectChatExamples(examples.value ?? BUILTIN_CHAT_EXAMPLES, selection).map((example) => ({
      example,
      missing: missingCapabilities(example, capabilities.value),
    }))
  })
}

export function useChatExampleAction(botId: MaybeRefOrGetter<string>) {
  const { locale } = useI18n()
  const router = useRouter()
  const chat = useChatStore()
  const { prefillComposer } = useComposerPrefill()

  /** Opens the settings where a missing capability is switched on; else puts the prompt into the composer. */
  async function run(example: ChatExample, missing: readonly Capability[]) {
    const id = toValue(botId)
    const tab = missing.map((capability) => CAPABILITY_SETTINGS_TAB[capability]).find(Boolean)
    if (id && tab) {
      const botName = chat.bots.find((bot) => bot.id === id)?.name || id
      await router.push({ name: 'bot-detail', params: { botName }, query: { tab } })
    } else {
      await prefillComposer(localizeText(example.prompt, locale.value), { botId: id })
    }
  }
  return { run }
}
