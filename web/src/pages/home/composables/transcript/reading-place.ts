/** Remembers the reading position of a pane that is hidden and shown again. */
import { findMessageElement } from './transcript-places'

export function createReadingPlace(root: () => HTMLElement | null) {
  /** The messages on screen, with how far below the top of the view each begins. */
  const places = new Map<string, number>()

  function measure(messageId: string) {
    const view = root()
    const message = view && findMessageElement(view, messageId)
    if (message) {
      places.set(messageId, message.getBoundingClientRect().top - view.getBoundingClientRect().top)
    }
  }

  return {
    note(messageId: string, isVisible: boolean) {
      if (isVisible) measure(messageId)
      else places.delete(messageId)
    },
    measureAgain: () => [...places.keys()].forEach(measure),
    forget: () => places.clear(),
    /** Shows the message again that was nearest to the top. Returns false if there is none. */
    restore(): boolean {
      const view = root()
      const [messageId, offset] = [...places].toSorted(([, a], [, b]) => Math.abs(a) - Math.abs(b))[0] ?? []
      const message = view && messageId && findMessageElement(view, messageId)
      if (!message || offset === undefined) return false
      view.scrollTop += message.getBoundingClientRect().top - view.getBoundingClientRect().top - offset
      return true
    },
  }
}
