import type { ComposerSendKey } from '@/constants/composer-send-keys'
import { isComposingKey } from '@/utils/composing-key'

type Pressed = Pick<
  KeyboardEvent,
  'key' | 'keyCode' | 'isComposing' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'
>

/** Whether the key sends what was typed; every other Enter breaks the line. */
export function sendsMessage(event: Pressed, sendKey: ComposerSendKey): boolean {
  if (isComposingKey(event) || event.key !== 'Enter' || event.shiftKey || event.altKey) return false
  const isWithModifier = event.ctrlKey || event.metaKey
  return sendKey === 'mod-enter' ? isWithModifier : !isWithModifier
}
