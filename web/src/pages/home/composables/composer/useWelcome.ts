import { computed, proxyRefs, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useChatStore } from '@/store/chat-list'
import type { ChatPane } from '../useChatPane'
import type { Composer } from './useComposer'

const WELCOME_GREETING_KEYS = Array.from({ length: 12 }, (_, index) => `chat.welcome.g${index + 1}`)
const pickWelcomeGreetingIndex = () => Math.floor(Math.random() * WELCOME_GREETING_KEYS.length)

interface WelcomeDeps {
  pane: ChatPane
  composer: Composer
  /** The folder in which the chat will begin, if one is chosen. */
  folderName: () => string | undefined
}

/** The words over the composer of an empty chat. */
export function useWelcome({ pane, composer, folderName }: WelcomeDeps) {
  const { t } = useI18n()
  const chat = useChatStore()
  const welcomeGreetingIndex = ref(pickWelcomeGreetingIndex())
  /** A refused first message counts too, although its chat had a session for a moment. */
  const isFirstMessageHere = () =>
    composer.holdsReturnedInput || chat.returnedInputsFor(pane.target, composer.scope).length > 0
  watch([() => pane.isWelcome, () => pane.botId, () => pane.session?.id], () => {
    // The greeting only changes with the chat, and not when a refused message comes back.
    if (pane.isWelcome && !isFirstMessageHere()) welcomeGreetingIndex.value = pickWelcomeGreetingIndex()
  })
  const greeting = computed(() => {
    const name = folderName()?.trim()
    return name ? t('chat.welcome.folder', { name }) : t(WELCOME_GREETING_KEYS[welcomeGreetingIndex.value]!)
  })
  return proxyRefs({ greeting })
}
