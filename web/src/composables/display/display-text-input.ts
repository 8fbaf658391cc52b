/**
 * Handles input methods and dead keys: their keys stay on this computer, and the resulting text is typed on the
 * desktop.
 */
const IME_PROCESS_KEY_CODE = 229
/** A composition also ends when the focus leaves. The wait lets that cancel arrive before anything is typed. */
const COMPOSITION_SETTLE_MS = 50

export interface DisplayTextInputOptions {
  active: () => boolean
  release: () => void
  text: (value: string) => void
}

const idOf = ({ code, key }: KeyboardEvent) => code || key

export function createDisplayTextInput({ active, release, text }: DisplayTextInputOptions) {
  const localKeys = new Set<string>()
  let composing = false
  let canceled = false
  let lastCommit: string | undefined
  let commits: string[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function stopTimer() {
    clearTimeout(timer)
    timer = undefined
  }

  function settle() {
    stopTimer()
    canceled = false
    const taken = commits
    commits = []
    if (active()) for (const value of taken) text(value)
  }

  function queue(value: string) {
    commits.push(value)
    timer ??= setTimeout(settle, COMPOSITION_SETTLE_MS)
  }

  const isComposingKey = (event: KeyboardEvent) =>
    composing || event.isComposing || event.keyCode === IME_PROCESS_KEY_CODE

  /** Returns whether the key belongs to the input method. */
  function keydown(event: KeyboardEvent): boolean {
    if (isComposingKey(event) || event.key === 'Process' || event.key === 'Dead') {
      localKeys.add(idOf(event))
      return true
    }
    settle()
    lastCommit = undefined
    return false
  }

  const keyup = (event: KeyboardEvent): boolean => localKeys.delete(idOf(event)) || isComposingKey(event)

  function start() {
    composing = active()
    lastCommit = undefined
    if (composing) release()
  }

  function end(value: string) {
    const isCommitted = composing && active()
    composing = false
    localKeys.clear()
    lastCommit = value
    if (isCommitted && value) queue(value)
  }

  /** Returns whether the text is used up, so that the field can be emptied. */
  function input(value: string, isComposing: boolean): boolean {
    if (composing || isComposing) return false
    // Some browsers repeat an ended composition as an input event.
    const isDuplicate = value === lastCommit
    lastCommit = undefined
    if (value && !isDuplicate && !canceled && active()) queue(value)
    return true
  }

  function cancel() {
    if (composing || commits.length > 0) canceled = true
    composing = false
    commits = []
    lastCommit = undefined
    localKeys.clear()
    stopTimer()
    if (canceled) timer = setTimeout(settle, COMPOSITION_SETTLE_MS)
  }

  return { keydown, keyup, start, end, input, cancel }
}
