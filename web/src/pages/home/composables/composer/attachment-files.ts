/**
 * Files as the composer holds them, and as a message carries them. Every kind of file can be attached; only the server
 * refuses one.
 */
import type { OutgoingAttachment } from '@/store/chat/types'
import { fileExtension } from '@/utils/paths'

const UNKNOWN_TYPE = 'application/octet-stream'
const LINE_COUNT_MAX_BYTES = 2 * 1024 * 1024
const TEXT_EXTENSIONS = new Set(
  `txt md markdown json jsonc yaml yml xml csv tsv log js mjs cjs ts tsx jsx vue py go rs java c cc cpp h hpp
   css scss less html svg sh bash zsh toml ini conf env sql rb php swift kt gradle`.split(/\s+/),
)

export const isVideoFile = ({ type }: File) => type.startsWith('video/')
export const isMediaFile = (file: File) => file.type.startsWith('image/') || isVideoFile(file)

/** Whether the file's lines are worth counting. */
export function isTextLike(file: File): boolean {
  if (isMediaFile(file) || file.size > LINE_COUNT_MAX_BYTES) return false
  const type = file.type.toLowerCase()
  const extension = fileExtension(file.name).toLowerCase()
  if (/^text\/|^application\/(json|xml)$|yaml/.test(type)) return true
  return extension ? TEXT_EXTENSIONS.has(extension) : !type
}

export function fileToAttachment(file: File): Promise<OutgoingAttachment> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () =>
      resolve({
        type: file.type.startsWith('image/') ? 'image' : 'file',
        base64: String(reader.result),
        mime: file.type || UNKNOWN_TYPE,
        name: file.name,
      }),
    )
    reader.addEventListener('error', () => reject(new Error('Failed to read file')))
    reader.readAsDataURL(file)
  })
}

/** The attachment as a file, or undefined if its content can't be decoded. */
export function attachmentToFile(attachment: Partial<OutgoingAttachment>): File | undefined {
  const data = attachment.base64?.trim()
  if (!data) return undefined
  const comma = data.indexOf(',')
  const [, headerType] = /^data:([^;,]*)/.exec(data.slice(0, comma + 1)) ?? []
  let binary: string
  try {
    binary = atob(data.slice(comma + 1))
  } catch {
    return undefined
  }
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  const type = attachment.mime?.trim() || headerType || UNKNOWN_TYPE
  return new File([bytes], attachment.name?.trim() || 'attachment', { type })
}
