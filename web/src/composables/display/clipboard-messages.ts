/** Clipboard traffic on the input channel: JSON text like the input itself, told apart by `type`. */
import { utf8ByteLength } from '@/utils/format-bytes'
import { asRecord } from '@/utils/records'

const CLIPBOARD_LIMIT_BYTES = 48 * 1024

/** A failure has the fields of the data plane's failures. */
export type DisplayClipboardError = { type: 'clipboard_error' } & Record<string, unknown>
export type DisplayClipboardMessage = { type: 'clipboard'; text: string } | DisplayClipboardError

export const fitsClipboard = (text: string) => utf8ByteLength(text) <= CLIPBOARD_LIMIT_BYTES

/** Empty for a text that is too long. */
export const encodeClipboardPaste = (text: string, shift: boolean) =>
  fitsClipboard(text) ? JSON.stringify({ type: 'clipboard', text, shift }) : ''

export function decodeClipboardMessage(data: string | ArrayBuffer): DisplayClipboardMessage | undefined {
  try {
    const message = asRecord(JSON.parse(typeof data === 'string' ? data : new TextDecoder().decode(data)))
    const { type, text } = message
    if (type === 'clipboard' && typeof text === 'string') return { type, text }
    return type === 'clipboard_error' ? { ...message, type } : undefined
  } catch {
    // Not JSON, so not about the clipboard.
    return undefined
  }
}
