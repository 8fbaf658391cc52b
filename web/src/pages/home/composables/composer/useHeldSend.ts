/** Holds a message back if Enter was pressed too early, and sends it as soon as it can go out. */
import { computed, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { isSameChat } from '../../components/chat-pane-send'
import type { ChatPane } from '../useChatPane'
import type { Composer } from './useComposer'
import type { ComposerSend } from './useComposerSend'

export interface HeldSendDeps {
  pane: Pick<ChatPane, 'target' | 'isActive'>
  composer: Pick<Composer, 'isTextWaiting' | 'isSendHeld' | 'enterAfterWaiting' | 'takeBackEntered'>
  send: Pick<ComposerSend, 'button' | 'isShortWait' | 'handleSend'>
}

export function useHeldSend({ pane, composer, send }: HeldSendDeps) {
  const chat = useChatStore()
  /** Only the active pane sends, so a message also waits while another one is active. */
  const isTooEarly = computed(() => !pane.isActive || send.button.busy || send.isShortWait)

  function submit() {
    if (composer.isTextWaiting) composer.enterAfterWaiting()
    else if (isTooEarly.value) composer.isSendHeld = true
    else void send.handleSend('submit')
  }

  // A text only goes to the chat in which it was entered.
  watch(
    () => pane.target,
    (target, before) => {
      if (!isSameChat(target, before, chat.draftPromoted)) composer.takeBackEntered()
    },
  )

  // A new list each time: `isSendHeld` may be set again for the next message in the moment in which this one goes.
  watch(
    () => [isTooEarly.value, composer.isSendHeld],
    () => {
      while (composer.isSendHeld && !isTooEarly.value) {
        void send.handleSend('submit')
        composer.isSendHeld = false
      }
    },
    { flush: 'post' },
  )
  return { submit }
}
