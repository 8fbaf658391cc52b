import type { ChatAttachment, OutgoingAttachment } from '@/store/chat/types'
import { sha256 } from '../core/codes'
import { slice, type State } from '../core/state'
import { seededFiles } from '../seed/media'

/** The files that users and bots have sent, keyed by the hash of their content. */
export const media = slice('media', seededFiles)

/** Keeps a sent file; the turn then only names it. */
export function keepAttachment(state: State, botId: string, file: OutgoingAttachment): ChatAttachment {
  const bytes = Buffer.from(file.base64.replace(/^data:[^,]*,/, ''), 'base64')
  const content_hash = sha256(bytes)
  media(state).set(content_hash, { bytes, mime: file.mime })
  return {
    type: file.type,
    name: file.name,
    mime: file.mime,
    size: bytes.length,
    bot_id: botId,
    content_hash,
  }
}
