/** Where the page gets the files that travel with a chat. */
import { sdkApiUrl } from '@/lib/api-client'
import { pickString } from '@/utils/records'
import type { ChatAttachment } from '@/store/chat/types'
import { useChatSelectionStore } from '@/store/chat-selection'

export const isImageAttachment = ({ type, mime }: ChatAttachment) =>
  /^(?:image|gif)$/i.test(type ?? '') || /^image\//i.test(mime ?? '')

export const isVideoAttachment = ({ type, mime }: ChatAttachment) =>
  /^video$/i.test(type ?? '') || /^video\//i.test(mime ?? '')

const isBrowserAccessibleUrl = (url: string) => /^(?:https?:\/\/|data:)/i.test(url)

const resolveBotId = ({ bot_id, metadata }: ChatAttachment): string =>
  bot_id || pickString(metadata ?? {}, 'bot_id') || useChatSelectionStore().currentBotId || ''

function resolveAssetApiUrl(attachment: ChatAttachment): string {
  const botId = attachment.content_hash ? resolveBotId(attachment) : ''
  if (!attachment.content_hash || !botId) return ''
  const path = { bot_id: botId, content_hash: attachment.content_hash }
  return sdkApiUrl({ url: '/bots/{bot_id}/media/{content_hash}', path })
}

/** The empty text when the page can't get at the file. */
export const resolveUrl = (attachment: ChatAttachment): string =>
  resolveAssetApiUrl(attachment) ||
  [attachment.url, attachment.base64].find((url) => url && isBrowserAccessibleUrl(url)) ||
  ''
