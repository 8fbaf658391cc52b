/** Lets an Enter that comes too early wait, until its message can go out. */
import { computed, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import type { ChatPane } from '../useChatPane'
import type { Composer } from './useComposer'
import type { ComposerSend } from './useComposerSend'

export interface HeldSendDeps {
  pane: Pick<ChatPane, 'target' | 'firstSend'>
  composer: Pick<Composer, 'text' | 'typed' | 'isStanding' | 'isSendHeld' | 'isAwaitingFirstSend'>
  send: Pick<ComposerSend, 'button' | 'reason' | 'handleSend'>
}

export function useHeldSend({ pane, composer, send }: HeldSendDeps) {
  const { t } = useI18n()
  const isTooEarly = computed(
    () => send.button.busy || [t('common.loading'), t('chat.composer.modeChanging')].includes(send.reason),
  )
  /** The same before and after a new chat has become its session. */
  const shownChat = computed(() => {
    const { botId, sessionId } = pane.target
    return `${botId} ${sessionId === pane.firstSend?.sessionId ? null : sessionId}`
  })

  interface Entered {
    text: string
    chat: string
  }
  let held: Entered | undefined
  /** Entered behind a message that still stands in the composer. */
  let next: Entered | undefined
  /** Nothing goes to another chat than it was entered in, nor with more than stood there. */
  const isAsEntered = (entered?: Entered) =>
    entered?.text === composer.text && entered.chat === shownChat.value

  function submit() {
    const entered = { text: composer.typed, chat: shownChat.value }
    if (composer.isStanding) {
      next = entered
      return
    }
    const wasTooEarly = isTooEarly.value
    void send.handleSend('submit')
    if (!wasTooEarly || !isTooEarly.value || composer.isAwaitingFirstSend) return
    held = entered
    composer.isSendHeld = true
  }

  watch(
    [isTooEarly, () => composer.isStanding, shownChat],
    () => {
      if (composer.isSendHeld && !(isTooEarly.value && isAsEntered(held))) {
        if (isAsEntered(held)) void send.handleSend('submit')
        composer.isSendHeld = false
      }
      if (composer.isStanding || !next) return
      const isUnchanged = isAsEntered(next)
      next = undefined
      if (isUnchanged) submit()
    },
    { flush: 'post' },
  )
  return { submit }
}
