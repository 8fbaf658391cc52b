/** Where the page gets the files that travel with a chat. */
import { sdkApiUrl } from '@/lib/api-client'
import { pickString } from '@/utils/records'
import type { ChatAttachment } from '@/store/chat/types'
import { useChatSelectionStore } from '@/store/chat-selection'

export const isImageAttachment = ({ type, mime }: ChatAttachment) =>
  /^(?:image|gif)$/i.test(type ?? '') || /^image\//i.test(mime ?? '')

export const isVideoAttachment = ({ type, mime }: ChatAttachment) =>
  /^video$/i.test(type ?? '') || /^video\//i.test(mime ?? '')

export const isAudioAttachment = ({ type, mime }: ChatAttachment) =>
  /^(?:audio|voice)$/i.test(type ?? '') || /^audio\//i.test(mime ?? '')

export const isMediaType = (attachment: ChatAttachment) =>
  isImageAttachment(attachment) || isVideoAttachment(attachment)

const isBrowserAccessibleUrl = (url: string) => /^(?:https?:\/\/|data:)/i.test(url)

export const resolveBotId = ({ bot_id, metadata }: ChatAttachment): string =>
  bot_id || pickString(metadata ?? {}, 'bot_id') || useChatSelectionStore().currentBotId || ''

function resolveAssetApiUrl(attachment: ChatAttachment): string {
  const botId = attachment.content_hash ? resolveBotId(attachment) : ''
  if (!attachment.content_hash || !botId) return ''
  const path = { bot_id: botId, content_hash: attachment.content_hash }
  return sdkApiUrl({ url: '/bots/{bot_id}/media/{content_hash}', path })
}

/** The address of an attachment, or an empty text if the page has no access to the file. */
export const resolveUrl = (attachment: ChatAttachment): string =>
  resolveAssetApiUrl(attachment) ||
  [attachment.url, attachment.base64].find((url) => url && isBrowserAccessibleUrl(url)) ||
  ''

/** The form in which addresses are compared: the same file asked for in another team has another query. */
export function normalizeSrc(src: string): string {
  if (!src || src.startsWith('data:')) return src
  return URL.parse(src, location.origin)?.pathname ?? src
}
