import { computed, proxyRefs, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import type { ChatPane } from '../useChatPane'
import type { Composer } from './useComposer'

const WELCOME_GREETING_KEYS = Array.from({ length: 12 }, (_, index) => `chat.welcome.g${index + 1}`)
const pickWelcomeGreetingIndex = () => Math.floor(Math.random() * WELCOME_GREETING_KEYS.length)

/** The words over the composer of an empty chat. */
export function useWelcome(pane: ChatPane, composer: Composer) {
  const { t } = useI18n()
  const greetingIndex = ref(pickWelcomeGreetingIndex())
  watch([() => pane.isWelcome, () => pane.botId, () => pane.session?.id], () => {
    // A message that came back must not look as if it had begun another chat.
    if (pane.isWelcome && !composer.errorMessage) greetingIndex.value = pickWelcomeGreetingIndex()
  })
  return proxyRefs({ greeting: computed(() => t(WELCOME_GREETING_KEYS[greetingIndex.value]!)) })
}
