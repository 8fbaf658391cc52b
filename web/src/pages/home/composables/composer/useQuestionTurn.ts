/**
 * Decides when a question takes the composer's place and the focus. It waits while the user is typing, since the rest
 * of a sentence would answer it.
 */
import { useTimeoutFn } from '@vueuse/core'
import { nextTick, ref, watch } from 'vue'
import { typesCharacter } from './useUnfocusedComposerInput'

/** After this long without a key the user has stopped typing. */
const PAUSE_MS = 1500
/** Keys that are pressed this soon after the question has taken the focus were meant for the composer. */
const UNSEEN_MS = 1000

interface QuestionTurnOptions {
  questionId: () => string | undefined
  /** The composer's element, which the question hides. */
  composer: () => HTMLElement | null
  /** The element of the question that gets the focus. */
  entry: () => HTMLElement | null | undefined
  /** Shows the composer again, and focuses it. */
  giveBack: () => void
}

export function useQuestionTurn({ questionId, composer, entry, giveBack }: QuestionTurnOptions) {
  let lastKeyAt = -Infinity
  let unseenUntil = 0
  /** The question stands above the composer until the typing pauses. */
  const isWaiting = ref(false)
  const hasComposerFocus = () => composer()?.contains(document.activeElement) === true
  const pauseLeft = () => lastKeyAt + PAUSE_MS - performance.now()

  const { start: wait, stop } = useTimeoutFn(
    () => {
      if (pauseLeft() > 0) wait()
      else void begin()
    },
    () => Math.max(0, pauseLeft()),
    { immediate: false },
  )
  async function begin() {
    const hadFocus = hasComposerFocus()
    isWaiting.value = false
    await nextTick()
    if (hadFocus) entry()?.focus({ preventScroll: true })
  }

  watch(
    questionId,
    (id) => {
      stop()
      isWaiting.value = id !== undefined && hasComposerFocus()
      // Decided before the next render, which would hide the composer in the middle of a word.
      if (!isWaiting.value) return
      if (pauseLeft() > 0) wait()
      else void begin()
    },
    { flush: 'sync' },
  )

  return {
    isWaiting,
    noteKey() {
      lastKeyAt = performance.now()
    },
    noteEntry({ currentTarget, relatedTarget }: FocusEvent) {
      const from = relatedTarget as Element | null
      if ((currentTarget as Element).contains(from)) return
      unseenUntil = !from || composer()?.contains(from) ? performance.now() + UNSEEN_MS : 0
    },
    notePress() {
      unseenUntil = 0
    },
    /** Gives the composer a key that was meant for it. */
    sortKey(event: KeyboardEvent) {
      const isUnseen = performance.now() < unseenUntil
      const isInField = (event.target as Element).matches('input, textarea')
      const types = typesCharacter(event)
      const chooses = event.key === 'Enter' || event.key === ' '
      if (isUnseen ? types || chooses : types && !isInField) {
        if (event.key === 'Enter') event.preventDefault()
        event.stopPropagation()
        giveBack()
      } else unseenUntil = 0
    },
  }
}
