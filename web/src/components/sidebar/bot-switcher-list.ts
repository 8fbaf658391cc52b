import type { BotRecord } from '@/store/chat/types'

/**
 * The bots as the switcher offers them. The order that the user gave them holds; bots that it doesn't name follow. A
 * bot that is being deleted must not be chosen any more.
 */
export function switcherBots(items: readonly BotRecord[], order: readonly string[]): BotRecord[] {
  const places = new Map(order.map((id, index) => [id, index]))
  const placeOf = ({ id }: BotRecord) => places.get(id) ?? order.length
  return items.filter(({ status }) => status !== 'deleting').sort((a, b) => placeOf(a) - placeOf(b))
}
