/** Finds turns and messages in a drawn transcript, and measures where they are. */

const PIN_TOP_OFFSET_PX = 140
/** The height that the composer takes, with a message and the beginning of its reply. */
const LEAST_BELOW_PX = 250

/** How far below the top of the view a message comes to rest that was sent or jumped to: in a low pane, still in sight. */
export const restingOffset = ({ clientHeight }: HTMLElement) =>
  Math.min(PIN_TOP_OFFSET_PX, Math.max(0, clientHeight - LEAST_BELOW_PX))

/** Finds a message by the id that it has in the page, or by the server's. */
export function findMessageElement(root: HTMLElement, messageId: string) {
  const id = CSS.escape(messageId)
  return root.querySelector<HTMLElement>(`[data-message-id="${id}"], [data-server-id="${id}"]`)
}

export const turnOfMessage = (root: HTMLElement, messageId: string) =>
  findMessageElement(root, messageId)?.closest<HTMLElement>('[data-chat-turn]') ?? undefined

export const lastTurnElement = (root: HTMLElement) =>
  [...root.querySelectorAll<HTMLElement>('[data-chat-turn]:last-child')].at(-1)

export const turnContent = (turn: HTMLElement) => turn.querySelector<HTMLElement>('[data-turn-motion]')

/** The distance from the beginning of the scrolled content, whatever the scroll position. */
export const getElementAbsoluteTop = (element: HTMLElement, root: HTMLElement) =>
  root.scrollTop + element.getBoundingClientRect().top - root.getBoundingClientRect().top

/** The scroll position that shows the message; the present one when it is not drawn. */
export function messageJumpTarget(root: HTMLElement, messageId: string): number {
  const message = findMessageElement(root, messageId)
  if (!message) return root.scrollTop
  // While a turn slides in, its messages stand lower than where they will be.
  const moving = message.closest('[data-turn-motion]')
  const shift = moving ? new DOMMatrixReadOnly(getComputedStyle(moving).transform).m42 : 0
  return getElementAbsoluteTop(message, root) - shift - restingOffset(root)
}
