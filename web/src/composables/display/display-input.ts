import type { DisplayInputMessage, SendDisplayInput } from './types'

/** Remembers which keys and buttons are pressed, so that `cancel` can release them. */
export function createDisplayInput(send: SendDisplayInput) {
  const keys = new Set<number>()
  let pointer: Extract<DisplayInputMessage, { type: 'pointer' }> | undefined
  let pointerMask = 0
  /** Set after a cancelled drag, since the rest of it would press the button again. */
  let suppressPointer = false

  function input(message: DisplayInputMessage) {
    if (message.type === 'pointer') {
      pointerMask = message.button_mask
      if (suppressPointer && pointerMask !== 0) return
      suppressPointer = false
      pointer = message
    } else if (message.down) {
      keys.add(message.keysym)
    } else {
      keys.delete(message.keysym)
    }
    send(message)
  }

  function cancel() {
    if (pointerMask !== 0) suppressPointer = true
    for (const keysym of keys) send({ type: 'key', keysym, down: false })
    if (pointer) send({ ...pointer, button_mask: 0 })
    keys.clear()
    pointer = undefined
  }

  return { input, cancel }
}
