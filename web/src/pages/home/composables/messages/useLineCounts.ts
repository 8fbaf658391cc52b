import { shallowReactive, watch } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import type { ChatAttachment } from '@/store/chat/types'
import { isTextFile } from '@/utils/workspace-files'
import { attachmentKey, getDisplayName, knownAttachmentBytes } from './attachment-details'
import { isAudioAttachment, isMediaType, resolveUrl } from './media-address'

const MAX_LINE_COUNT_TEXT_BYTES = 256 * 1024
const LINE_FEED = 10

/** Shared by the whole page, so that a transcript that is drawn again fetches no file twice. */
const lineCountCache = new Map<string, number | 'skipped'>()
onAuthSessionCleared(() => lineCountCache.clear())

export async function readBoundedTextLines(response: Response): Promise<number | 'skipped'> {
  if (Number(response.headers.get('content-length')) > MAX_LINE_COUNT_TEXT_BYTES) {
    await response.body?.cancel()
    return 'skipped'
  }
  if (!response.body) {
    const text = await response.text()
    return text.length > MAX_LINE_COUNT_TEXT_BYTES ? 'skipped' : text.split('\n').length
  }
  const reader = response.body.getReader()
  let bytes = 0
  let lines = 1
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      bytes += piece.value.length
      if (bytes > MAX_LINE_COUNT_TEXT_BYTES) {
        await reader.cancel()
        return 'skipped'
      }
      for (const byte of piece.value) if (byte === LINE_FEED) lines += 1
    }
    return lines
  } finally {
    reader.releaseLock()
  }
}

const isCountable = (attachment: ChatAttachment) =>
  !isMediaType(attachment) &&
  !isAudioAttachment(attachment) &&
  isTextFile(getDisplayName(attachment)) &&
  (knownAttachmentBytes(attachment) ?? 0) <= MAX_LINE_COUNT_TEXT_BYTES

async function countLines(url: string): Promise<number | 'skipped' | undefined> {
  try {
    const response = await fetch(url)
    return response.ok ? await readBoundedTextLines(response) : undefined
  } catch {
    // The tile then shows no count, and the file's own view says what is wrong.
    return undefined
  }
}

/** Counts the lines of the small text files among the attachments. Returns a lookup of the count for one of them. */
export function useLineCounts(attachments: () => readonly ChatAttachment[]) {
  const counts = shallowReactive(new Map<string, number | 'counting'>())

  async function ensureLineCount(attachment: ChatAttachment) {
    const url = isCountable(attachment) ? resolveUrl(attachment) : ''
    const key = attachmentKey(attachment)
    if (!url || counts.has(key)) return
    let count = lineCountCache.get(key)
    if (count === undefined) {
      counts.set(key, 'counting')
      count = await countLines(url)
      if (count !== undefined) lineCountCache.set(key, count)
    }
    if (typeof count === 'number') counts.set(key, count)
    else counts.delete(key)
  }

  watch(attachments, (list) => list.forEach(ensureLineCount), { immediate: true })
  return (attachment: ChatAttachment) => counts.get(attachmentKey(attachment))
}
