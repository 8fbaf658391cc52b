import { isComposingKey } from '@/utils/composing-key'
import type { ListKeyBridge } from '../../components/composer/commands/slash-command-result'

export interface ListKeyTargets {
  /** The list that owns the arrow keys. */
  list?: ListKeyBridge | null
  /** What Escape closes. */
  dismiss?: () => void
}

/** Gives a key of the composer's text field to the slash menu or the command panel; false when it isn't theirs. */
export function handleListKey(event: KeyboardEvent, { list, dismiss }: ListKeyTargets): boolean {
  if (isComposingKey(event)) return false
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event
  const isPlainEnter = key === 'Enter' && !(shiftKey || altKey || ctrlKey || metaKey)
  if (key === 'Escape' && dismiss) dismiss()
  else if ((key === 'ArrowDown' || key === 'ArrowUp') && list) list.navigate(event)
  else if (isPlainEnter && list?.hasHighlight) list.select(event)
  else return false
  event.preventDefault()
  return true
}
