/** The chat pane that takes files dropped anywhere in the window's frame. */
export type ChatFileDropTarget = {
  disabled: () => boolean
  onDrop: (transfer: DataTransfer) => void
  /** The element that the drop overlay covers. */
  hostEl: () => HTMLElement | null | undefined
}

let current: ChatFileDropTarget | undefined

export const getChatFileDropTarget = () => current

/** The returned function withdraws the target, unless another pane has taken its place since. */
export function registerChatFileDropTarget(target: ChatFileDropTarget): () => void {
  current = target
  return () => {
    if (current === target) current = undefined
  }
}
