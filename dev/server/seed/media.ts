import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ChatAttachment } from '@/store/chat/types'
import { sha256 } from '../core/codes'

export interface StoredFile {
  bytes: Buffer
  mime: string
}

const folder = join(import.meta.dirname, 'media')

const hashes = new Map(readdirSync(folder).map((name) => [name, sha256(readFileSync(join(folder, name)))]))

const TYPES: Record<string, string> = {
  csv: 'text/csv',
  wav: 'audio/wav',
  jpg: 'image/jpeg',
  svg: 'image/svg+xml',
}

/** The files of `seed/media`, by the hash of their content. */
export const seededFiles = () =>
  new Map(
    [...hashes].map(([name, hash]): [string, StoredFile] => {
      const mime = TYPES[name.split('.').at(-1) ?? ''] ?? 'application/octet-stream'
      return [hash, { bytes: readFileSync(join(folder, name)), mime }]
    }),
  )

/** Gives an attachment that is named like a seeded file the content of that file. */
export const seededFile = (attachment: ChatAttachment): ChatAttachment => {
  const content_hash = hashes.get(attachment.name ?? '')
  return content_hash ? { ...attachment, content_hash } : attachment
}
