import type { ChatMessage } from '@/store/chat/types'

/** A user's message, with everything after it up to their next one. */
export interface MessageTurn {
  /** The id of its first message. */
  id: string
  messages: readonly ChatMessage[]
}

/** A turn that stayed the same since `previous` is the same object again, so that nothing of it is drawn anew. */
export function groupMessageTurns(
  messages: readonly ChatMessage[],
  previous: readonly MessageTurn[] = [],
): readonly MessageTurn[] {
  const known = new Map(previous.map((turn) => [turn.id, turn]))
  const groups: ChatMessage[][] = []
  for (const message of messages) {
    // A reply whose question arrives later stays a turn of its own: mounted anew, it would lose the reader's place.
    if (message.role === 'user' || groups.length === 0 || known.has(message.id)) groups.push([message])
    else groups.at(-1)!.push(message)
  }
  return groups.map((group) => {
    const { id } = group[0]!
    const same = known.get(id)
    const isSame =
      same?.messages.length === group.length && group.every((each, i) => each === same.messages[i])
    return isSame ? same : { id, messages: group }
  })
}
