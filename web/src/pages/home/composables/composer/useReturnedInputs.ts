/** Brings back into a composer what was written for its chat and never reached the server. */
import { computed, type Ref, shallowRef, watch } from 'vue'
import type { StartupSendFailure } from '@/store/chat/send/startup-send-failures'
import type { ChatViewTarget } from '@/store/chat/types'

type ReturnedText = Pick<StartupSendFailure, 'restoreInput' | 'writtenAt'>

export interface ReturnedInputsDeps {
  chat: {
    returnedInputsFor: (target: ChatViewTarget, composerScope: string) => StartupSendFailure[]
    recoverUnsentInputs: () => Promise<void>
    clearStartupSendFailure: (id: string) => void
  }
  target: () => ChatViewTarget
  scope: () => string
  /** The composer is on screen. */
  isShown: () => boolean
  /** Changes when it is worth looking again, as when the pane gets the focus. */
  attention?: () => unknown
  text: Ref<string>
  /** Gets everything but the text: files, skills and the error. Oldest first. */
  onReturned?: (inputs: StartupSendFailure[]) => void
}

const PARAGRAPH = '\n\n'
const joined = (texts: readonly ReturnedText[]) =>
  texts.map(({ restoreInput }) => restoreInput).join(PARAGRAPH)

/** The text after the returned ones, or undefined if the composer no longer begins with them as they came. */
function typedAfter(returned: readonly ReturnedText[], text: string): string | undefined {
  if (returned.length === 0) return undefined
  const beginning = joined(returned) + PARAGRAPH
  return (text + PARAGRAPH).startsWith(beginning) ? text.slice(beginning.length) : undefined
}

/**
 * Removes the copy of a returned text that the composer still holds: the first message of a new chat stays there until
 * it is on screen. A goal is sent with its command.
 */
function withoutCopy(typed: string, { restoreInput }: ReturnedText): string {
  const sent = restoreInput.trim()
  const copy = [sent, sent.replace(/^\/goal /, '')].find((text) =>
    (typed.trim() + PARAGRAPH).startsWith(text + PARAGRAPH),
  )
  return copy ? typed.trim().slice(copy.length + PARAGRAPH.length) : typed
}

/** Puts returned texts in the order of writing, before what was typed since. */
export function withTextsReturned(
  text: string,
  earlier: readonly ReturnedText[],
  added: readonly ReturnedText[],
) {
  const after = typedAfter(earlier, text)
  const typed = added.reduce(withoutCopy, after ?? text)
  const returned = [...(after === undefined ? [] : earlier), ...added]
    .filter(({ restoreInput }) => restoreInput.trim())
    .sort((a, b) => a.writtenAt - b.writtenAt)
  const parts = [joined(returned), typed.trim() && typed]
  return { returned, text: parts.filter(Boolean).join(PARAGRAPH) }
}

export function useReturnedInputs(deps: ReturnedInputsDeps) {
  const { chat, target, scope, isShown, attention = () => undefined, text } = deps
  const returned = shallowRef<readonly ReturnedText[]>([])

  watch(
    [target, isShown, attention],
    () => {
      if (isShown()) void chat.recoverUnsentInputs()
    },
    { immediate: true },
  )

  const waiting = () => (isShown() ? chat.returnedInputsFor(target(), scope()) : [])
  watch(
    [waiting, attention],
    () => {
      // Read again, since another composer of the same chat may just have taken them.
      const inputs = waiting()
      if (inputs.length === 0) return
      const texts = inputs.map(({ restoreInput, writtenAt }) => ({ restoreInput, writtenAt }))
      const merged = withTextsReturned(text.value, returned.value, texts)
      returned.value = merged.returned
      text.value = merged.text
      deps.onReturned?.(inputs)
      for (const { id } of inputs) chat.clearStartupSendFailure(id)
    },
    // Runs after the watchers that empty a composer whose chat has changed.
    { immediate: true, flush: 'post' },
  )

  watch(text, (now) => {
    if (!now) returned.value = []
  })
  return { holdsReturnedInput: computed(() => returned.value.length > 0) }
}
