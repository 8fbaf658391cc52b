/** What can be told of an attached file without opening it. */
import type { ChatAsset } from '@/lib/workbench-actions'
import type { ChatAttachment } from '@/store/chat/types'
import { extractFilename, fileExtension } from '@/utils/paths'
import { isAmount, trimmedText } from '@/utils/records'
import { resolveBotId, resolveUrl } from './media-address'

export const getContainerPath = ({ path, metadata }: ChatAttachment) =>
  trimmedText(path) || trimmedText(metadata?.source_path)

export function getDisplayName(attachment: ChatAttachment): string {
  const path = getContainerPath(attachment)
  return attachment.name || extractFilename(path) || path || attachment.storage_key || 'file'
}

export const getExt = (attachment: ChatAttachment) => fileExtension(getDisplayName(attachment))

export const knownAttachmentBytes = ({ size, metadata, base64 }: ChatAttachment) =>
  [size, metadata?.size].find(isAmount) ?? (base64 ? Math.floor(base64.length * 0.75) : undefined)

export const attachmentKey = (attachment: ChatAttachment) =>
  trimmedText(attachment.content_hash) || resolveUrl(attachment)

/** A short name for a long text (djb2): the address of a file may hold the whole file. */
export function stableKey(text: string): string {
  let hash = 5381
  for (let index = 0; index < text.length; index++) hash = (hash * 33 + text.charCodeAt(index)) >>> 0
  return hash.toString(36)
}

/** The attachment as a tab of the workbench knows it. */
export function assetOf(attachment: ChatAttachment): ChatAsset {
  const name = getDisplayName(attachment)
  const contentHash = trimmedText(attachment.content_hash)
  if (contentHash) return { key: contentHash, name, botId: resolveBotId(attachment), contentHash }
  const src = resolveUrl(attachment)
  return { key: stableKey(`${name}:${src}`), name, src }
}
