/** Remembers where each chat was read, for when it is shown again. */
import { findMessageElement } from './transcript-places'

/** What is nearest to the top of the view, and how far below the top it begins. */
interface ReadingPlace {
  messageId: string
  /** The paragraph, list or table of a message; 0 is the message itself. */
  block: number
  offset: number
}

/** Where each chat was left. A pane that shows it anew begins there. */
const lastPlaces = new Map<string, ReadingPlace>()

/** A long reply is found by its paragraph, since a diagram above that may not be drawn yet. */
const blocksOf = (message: HTMLElement) => [
  message,
  ...message.querySelectorAll<HTMLElement>('.markdown > *'),
]

export function createReadingPlace(root: () => HTMLElement | null, firstChatId: string) {
  const onScreen = new Set<string>()
  let chatId = firstChatId
  let place = lastPlaces.get(chatId)

  const offsetOf = (view: HTMLElement, block: HTMLElement) =>
    block.getBoundingClientRect().top - view.getBoundingClientRect().top

  return {
    note(messageId: string, isVisible: boolean) {
      if (isVisible) onScreen.add(messageId)
      else onScreen.delete(messageId)
    },
    measure() {
      const view = root()
      if (!view) return
      const places = [...onScreen].flatMap((messageId) => {
        const message = findMessageElement(view, messageId)
        // Only the server's id is left when the chat is loaded anew, as after a look at another team.
        const id = message?.dataset.serverId ?? messageId
        const blocks = message ? blocksOf(message) : []
        return blocks.map((element, block) => ({ messageId: id, block, offset: offsetOf(view, element) }))
      })
      const [nearest] = places.toSorted((a, b) => Math.abs(a.offset) - Math.abs(b.offset))
      if (!nearest) return
      place = nearest
      lastPlaces.set(chatId, nearest)
    },
    forget() {
      place = undefined
      lastPlaces.delete(chatId)
    },
    /** Goes on with another chat, from where that was left. */
    turnTo(nextChatId: string) {
      chatId = nextChatId
      place = lastPlaces.get(chatId)
    },
    isKnown: () => !!place,
    /** The scroll position that shows the remembered place again, if there is one. */
    top(): number | undefined {
      const view = root()
      const message = view && place && findMessageElement(view, place.messageId)
      if (!message) return undefined
      return view.scrollTop + offsetOf(view, blocksOf(message)[place!.block] ?? message) - place!.offset
    },
  }
}
