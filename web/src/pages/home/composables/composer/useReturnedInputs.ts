/** Brings back into a composer what was written for its chat and never reached the server. */
import { watch } from 'vue'
import type { ReturnedInput } from '@/store/chat/send/unsent-inputs'
import type { ChatViewTarget } from '@/store/chat/types'

export interface ReturnedInputsDeps {
  chat: {
    returnedInputsFor: (target: ChatViewTarget, composerScope: string) => ReturnedInput[]
    recoverUnsentInputs: () => Promise<void>
    takeUnsentInput: (id: string) => void
  }
  target: () => ChatViewTarget
  scope: () => string
  /** The composer is on screen. */
  isShown: () => boolean
  /** A word of an input method is open in the composer: a change of the text would break it off. */
  isComposing?: () => boolean
  /** Changes when it is worth looking again, as when the pane gets the focus. */
  attention?: () => unknown
  /** Puts an input in front of what the composer holds. */
  takeBack: (input: ReturnedInput) => void
}

export function useReturnedInputs(deps: ReturnedInputsDeps) {
  const { chat, target, scope, isShown, isComposing, attention = () => undefined, takeBack } = deps

  watch(
    [target, isShown, attention],
    () => {
      if (isShown()) void chat.recoverUnsentInputs()
    },
    { immediate: true },
  )

  const waiting = () => (isShown() && !isComposing?.() ? chat.returnedInputsFor(target(), scope()) : [])
  watch(
    [waiting, attention],
    () => {
      // Read again, since another composer of the same chat may just have taken them. The oldest ends up in front.
      for (const input of waiting().toReversed()) {
        takeBack(input)
        chat.takeUnsentInput(input.id)
      }
    },
    // Runs after the watchers that empty a composer whose chat has changed.
    { immediate: true, flush: 'post' },
  )
}
